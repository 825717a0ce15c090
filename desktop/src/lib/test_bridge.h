// A bridge as the shell sees it from outside.
#pragma once

#include "base/log.h"
#include "lib/bridge_config.h"
#include "net/http_server.h"
#include "testing/temporary_home.h"
#include "web_bundle/test_bundle.h" // Lines

#include <chrono>
#include <thread>

namespace zelvik::testing {

// Listens on a port of its own, which config.json in the given folder names.
class ServedBridge {
public:
    explicit ServedBridge(Path const& folder)
        : config_path(folder / "config.json")
        , server_(http::Server::listen(
              0, [this](http::Request& request, http::Reply& reply) { serve(request, reply); }, silentLog())
                      .value())
        , thread_([this] { (void)server_->serve(); })
    {
        answers["/info"] = { 200, R"({"name":"zelvik-bridge"})" };
        config["bridge_port"] = port();
        config["shutdown_token"] = "stop-it";
        config["access_token"] = "signed-in";
        write_config();
    }
    ~ServedBridge()
    {
        server_->shutdown(std::chrono::seconds(1));
        thread_.join();
    }

    int port() const { return server_->port(); }
    // Closes the port as soon as the request under way is answered.
    void stop_soon()
    {
        stopper_ = std::jthread([this] { server_->shutdown(std::chrono::seconds(1)); });
    }
    void write_config() const { EXPECT_TRUE(replaceFile(config_path, json::encode(config), Access::Private)); }

    Path const config_path;
    json::Object config;

    struct Answer {
        int status = 200;
        std::string body;
        std::function<void()> then;
    };
    std::map<std::string, Answer> answers; // set before anybody asks
    Lines requests;                        // "POST /sync {} Bearer token"

private:
    void serve(http::Request& request, http::Reply& reply)
    {
        requests.write(fmt::format("{} {} {} {}", request.method, request.path, request.body().value_or("?"),
            request.headers.get("Authorization")));
        auto const found = answers.find(request.path);
        if (found == answers.end())
            return reply.send(404, "404 page not found\n");
        reply.send(found->second.status, found->second.body);
        if (found->second.then)
            found->second.then();
    }

    std::unique_ptr<http::Server> server_;
    std::thread thread_;
    std::jthread stopper_;
};

} // namespace zelvik::testing
