// A bridge that only takes sound, and writes down what it gets.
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
            0, [this](http::Request& request, http::Reply& reply) { take(request, reply); }, silentLog())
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

    // "/transcribe/ingest?session=…" for each connection, then "1: 4000" for as many samples of channel 1, "end" for a
    // text, "closed 1005" at its end.
    std::vector<std::string> notes() const
    {
        std::lock_guard const lock(mutex_);
        return notes_;
    }
    // False when that wasn't noted so many times within 10 s.
    bool wait_for(std::string const& note, int times = 1) const
    {
        std::unique_lock lock(mutex_);
        return noted_.wait_for(
            lock, std::chrono::seconds(10), [&] { return std::ranges::count(notes_, note) >= times; });
    }
    std::vector<std::int16_t> samples(int channel) const
    {
        std::lock_guard const lock(mutex_);
        auto const found = samples_.find(channel);
        return found == samples_.end() ? std::vector<std::int16_t>() : found->second;
    }

    std::atomic<int> refusal = 0; // the status that answers the next connections

private:
    void take(http::Request& request, http::Reply& reply)
    {
        if (refusal != 0)
            return http::writePlainError(reply, refusal, "session not found or pin mismatch");
        note(request.path + "?" + request.query + (request.headers.has("Origin") ? " with an origin" : ""));
        auto const socket = http::acceptWebSocket(request, reply, {});
        while (socket) {
            auto const message = (*socket)->receive(request.context);
            if (!message)
                return note(fmt::format("closed {}", message.error().code()));
            message->binary ? take_samples(message->data) : note(message->data);
        }
    }

    void take_samples(std::string_view data)
    {
        int const channel = static_cast<unsigned char>(data.front());
        {
            std::lock_guard const lock(mutex_);
            for (std::size_t i = 1; i + 1 < data.size(); i += 2)
                samples_[channel].push_back(
                    static_cast<std::int16_t>(static_cast<unsigned char>(data[i]) | data[i + 1] << 8));
        }
        note(fmt::format("{}: {}", channel, (data.size() - 1) / 2.0));
    }

    void note(std::string text)
    {
        std::lock_guard const lock(mutex_);
        notes_.push_back(std::move(text));
        noted_.notify_all();
    }

    mutable std::mutex mutex_; // guards the notes and samples
    mutable std::condition_variable noted_;
    std::vector<std::string> notes_;
    std::map<int, std::vector<std::int16_t>> samples_;
    std::unique_ptr<http::Server> server_;
    std::thread thread_;
};

} // namespace zelvik::testing
