// A scriptable HTTP server on a free loopback port that records its requests.
#pragma once

#include "base/log.h"
#include "net/http_server.h"
#include "testing/recorded_log.h"

#include <chrono>
#include <map>
#include <thread>

namespace zelvik::testing {

class TestService {
public:
    ~TestService()
    {
        server_->shutdown(std::chrono::seconds(1));
        thread_.join();
    }

    int port() const { return server_->port(); }
    // Closes the port and lets running requests finish. May be called from a handler.
    void stop_soon()
    {
        stopper_ = std::jthread([this] { server_->shutdown(std::chrono::seconds(1)); });
    }

    void on_request(std::string const& path, http::Handler handler)
    {
        std::lock_guard const lock(mutex_);
        handlers_[path] = std::move(handler);
    }
    void on_request(std::string const& path, int status, std::string const& body)
    {
        on_request(path, [=](http::Request&, http::Reply& reply) { reply.send(status, body); });
    }

    RecordedLog requests; // "POST /sync {} Bearer token"

private:
    void serve(http::Request& request, http::Reply& reply)
    {
        requests.write(fmt::format("{} {} {} {}", request.method, request.path, request.body().value_or("?"),
            request.headers.get("Authorization")));
        http::Handler handler = [](http::Request&, http::Reply& missing) { missing.send(404, "not found"); };
        {
            std::lock_guard const lock(mutex_);
            if (auto const found = handlers_.find(request.path); found != handlers_.end())
                handler = found->second;
        }
        handler(request, reply);
    }

    std::mutex mutex_; // guards handlers_
    std::map<std::string, http::Handler> handlers_;
    std::unique_ptr<http::Server> server_ = http::Server::listen(
        0, [this](auto& request, auto& reply) { serve(request, reply); }, silentLog())
                                                .value();
    std::thread thread_ { [this] { (void)server_->serve(); } };
    std::jthread stopper_;
};

} // namespace zelvik::testing
