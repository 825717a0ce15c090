// A stand-in for the cloud service: a server on this computer that answers as the cloud does, remembers what it was
// asked, and fails in the ways that a test tells it to.
//
//     testing::Cloud cloud({ .documents = { { .ID = 1, .Title = "Tea", .UpdatedAt = "2026-03-01T10:00:00Z" } } });
//     config.api_base = cloud.base();
//     config.access_token = cloud.token;
//     cloud.script("/document/datatable", { .status = 500, .body = "out of order", .times = 1 });
//     …
//     EXPECT_EQ(cloud.requests("/document/datatable").size(), 2u);
//
// Paths are those behind the base address.
#pragma once

#include "net/http_server.h"
#include "testing/cloud_service.h"

#include <thread>

namespace zelvik::testing {

class Cloud {
public:
    explicit Cloud(Workspace workspace = {}, int port = 0);
    ~Cloud();

    std::string const token; // the only one that is signed in
    std::string base() const;

    // What a path answers in place of the cloud.
    struct Script {
        enum Sent {
            Whole,
            Half,    // then the connection breaks
            Nothing, // until the client leaves
        };
        int status = 200;
        std::string body;
        Sent sent = Whole;
        Duration delay = {};
        int times = 0; // then the cloud answers again; 0: never
    };
    void script(std::string path, Script script);

    struct Seen {
        std::string method;
        std::string path;
        std::string query;
        http::Headers headers;
        std::string body;
    };
    // All so far, or those for one path.
    std::vector<Seen> requests(std::string_view path = {}) const;
    // The same, once there are that many; after 10 s those that there are.
    std::vector<Seen> waitForRequests(std::string_view path, std::size_t count) const;

    CloudService service;

private:
    void answer(http::Request&, http::Reply&);
    std::optional<Script> takeScript(std::string const& path);
    void follow(Script const&, http::Request const&, http::Reply&);

    http::Routes routes_;
    mutable std::mutex mutex_; // guards the next three
    mutable std::condition_variable asked_;
    std::map<std::string, Script> scripts_;
    std::vector<Seen> requests_;
    std::unique_ptr<http::Server> server_;
    std::jthread serving_;
};

} // namespace zelvik::testing
