// An HTTP server of another user of the computer, such as one that has taken the port of a server that has exited. It
// gives every request the same response. Requires root.
#pragma once

#include "base/log.h"
#include "net/http_server.h"
#include "testing/other_user.h"
#include "testing/recorded_log.h"

#include <thread>

namespace zelvik::testing {

class ForeignServer {
public:
    explicit ForeignServer(std::string response, int port = 0)
    {
        AsOtherUser const other;
        auto const answer = [this, response = std::move(response)](http::Request& request, http::Reply& reply) {
            requests.write(request.method + " " + request.path);
            reply.headers.set("Access-Control-Allow-Origin", "*");
            reply.send(200, response);
        };
        server_ = http::Server::listen(port, answer, silentLog()).value();
        thread_ = std::thread([this] { (void)server_->serve(); });
    }
    ForeignServer(ForeignServer const&) = delete;
    ~ForeignServer()
    {
        server_->shutdown(std::chrono::seconds(1));
        thread_.join();
    }

    int port() const { return server_->port(); }

    RecordedLog requests; // "POST /auth"

private:
    std::unique_ptr<http::Server> server_;
    std::thread thread_;
};

} // namespace zelvik::testing
