// A fake of the bridge's audio ingest endpoint that records what it receives.
#pragma once

#include "base/log.h"
#include "net/http_server.h"
#include "net/websocket.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>

namespace zelvik::testing {

class TestIngest {
public:
    TestIngest()
        : server_(http::Server::listen(
            0, [this](http::Request& request, http::Reply& reply) { handle(request, reply); }, silentLog())
                      .value())
        , thread_([this] { (void)server_->serve(); })
    {
    }
    ~TestIngest()
    {
        server_->shutdown({});
        thread_.join();
    }

    std::uint16_t port() const { return static_cast<std::uint16_t>(server_->port()); }

    // For each connection: "/transcribe/ingest?session=…", then "1: 4000" for 4000 samples of channel 1, the text of
    // each text message, and "closed 1005" on close. Like the bridge, it drops audio that follows the text "end".
    std::vector<std::string> events() const
    {
        std::lock_guard const lock(mutex_);
        return events_;
    }
    // Returns false if the event isn't recorded that many times within 60 s.
    bool wait_for(std::string const& event, int times = 1) const
    {
        std::unique_lock lock(mutex_);
        return recorded_.wait_for(
            lock, std::chrono::seconds(60), [&] { return std::ranges::count(events_, event) >= times; });
    }
    std::vector<std::int16_t> samples(int channel) const
    {
        std::lock_guard const lock(mutex_);
        auto const found = samples_.find(channel);
        return found == samples_.end() ? std::vector<std::int16_t>() : found->second;
    }

    std::atomic<int> reject_status = 0; // if not 0, new connections are rejected with this status

private:
    void handle(http::Request& request, http::Reply& reply)
    {
        if (reject_status != 0)
            return http::writePlainError(reply, reject_status, "session not found or pin mismatch");
        record(request.path + "?" + request.query + (request.headers.has("Origin") ? " with an origin" : ""));
        auto const socket = http::acceptWebSocket(request, reply, {});
        bool ended = false;
        while (socket) {
            auto const message = (*socket)->receive(request.context);
            if (!message)
                return record(fmt::format("closed {}", message.error().code()));
            if (!message->binary)
                record(message->data);
            else if (!ended)
                record_samples(message->data);
            ended |= message->data == "end";
        }
    }

    void record_samples(std::string_view data)
    {
        int const channel = static_cast<unsigned char>(data.front());
        {
            std::lock_guard const lock(mutex_);
            for (std::size_t i = 1; i + 1 < data.size(); i += 2)
                samples_[channel].push_back(
                    static_cast<std::int16_t>(static_cast<unsigned char>(data[i]) | data[i + 1] << 8));
        }
        record(fmt::format("{}: {}", channel, (data.size() - 1) / 2.0));
    }

    void record(std::string text)
    {
        std::lock_guard const lock(mutex_);
        events_.push_back(std::move(text));
        recorded_.notify_all();
    }

    mutable std::mutex mutex_; // guards events_ and samples_
    mutable std::condition_variable recorded_;
    std::vector<std::string> events_;
    std::map<int, std::vector<std::int16_t>> samples_;
    std::unique_ptr<http::Server> server_;
    std::thread thread_;
};

} // namespace zelvik::testing
