// A fake cloud service: a loopback server that responds like the real one, records requests, and can be scripted to
// fail.
//
//     testing::Cloud cloud({ .documents = { { .ID = 1, .Title = "Tea", .UpdatedAt = "2026-03-01T10:00:00Z" } } });
//     config.api_base = cloud.base();
//     config.access_token = cloud.token;
//     cloud.script("/document/datatable", { .status = 500, .body = "internal error", .times = 1 });
//     …
//     EXPECT_EQ(cloud.requests("/document/datatable").size(), 2u);
//
// Paths are relative to base().
#pragma once

#include "net/http_server.h"
#include "testing/cloud_service.h"

#include <thread>

namespace zelvik::testing {

class Cloud {
public:
    explicit Cloud(Workspace workspace = {}, int port = 0);
    ~Cloud();

    std::string const token; // the only valid access token
    std::string base() const;

    // A response that replaces the normal one for a path.
    struct Script {
        enum Sent {
            Whole,
            Half,    // half of the body, then the connection is closed
            Nothing, // blocks until the client disconnects
        };
        int status = 200;
        std::string body;
        Sent sent = Whole;
        Duration delay = {};
        int times = 0;        // how many requests it applies to; 0: all
        std::string location; // where a redirect leads
        std::string method;   // of the requests that it applies to; empty: any
    };
    void script(std::string path, Script script);

    struct RecordedRequest {
        std::string method;
        std::string path;
        std::string query;
        http::Headers headers;
        std::string body;
    };
    void setDate(std::string date); // sent with each response from now on, as in "Sat, 14 Mar 2026 09:00:00 GMT"

    // The requests received so far, optionally only those for one path.
    std::vector<RecordedRequest> requests(std::string_view path = {}) const;
    // Like requests(), but first waits up to 60 s for `count` of them.
    std::vector<RecordedRequest> waitForRequests(std::string_view path, std::size_t count) const;

    CloudService service;

private:
    void handle(http::Request&, http::Reply&);
    std::optional<Script> takeScript(std::string const& method, std::string const& path);
    void sendScripted(Script const&, http::Request const&, http::Reply&);

    http::Routes routes_;
    mutable std::mutex mutex_; // guards the next four
    std::string date_;
    mutable std::condition_variable requestRecorded_;
    std::map<std::string, Script> scripts_;
    std::vector<RecordedRequest> requests_;
    std::unique_ptr<http::Server> server_;
    std::jthread serverThread_;
};

} // namespace zelvik::testing
