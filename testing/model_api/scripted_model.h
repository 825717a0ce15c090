// An AI model with scripted answers for the real coding tools: an HTTP server on loopback that speaks the protocols of
// Claude Code, Codex and OpenCode.
//
//     ScriptedModel model;
//     model.script({ runCommand("cat notes.txt"), say("It lists two kettles.") });
//     …
//     EXPECT_THAT(model.requests().at(1).toolResult, HasSubstr("kettle"));
//
// Every request for a step of a turn takes the next answer; after the last one the model says "Nothing is scripted.".
// Requests for a conversation's title are answered separately and not recorded.
#pragma once

#include "net/http_server.h"
#include "testing/model_api/model_protocol.h"

#include <condition_variable>
#include <deque>
#include <thread>

namespace zelvik::testing {

class ScriptedModel {
public:
    ScriptedModel();
    ~ScriptedModel();

    std::string url() const; // without a path, as in "http://127.0.0.1:40123"

    void script(std::vector<ModelAnswer>); // replaces the answers that are left

    std::vector<ModelApiRequest> requests() const;
    // False if there aren't that many requests within 600 s.
    bool waitForRequests(std::size_t count) const;

private:
    void handle(http::Request&, http::Reply&);
    ModelAnswer nextAnswer(ModelProtocol const&, ModelApiRequest const&);

    mutable std::mutex mutex_; // guards the next three
    mutable std::condition_variable requestRecorded_;
    std::deque<ModelAnswer> answers_;
    std::vector<ModelApiRequest> requests_;
    std::unique_ptr<http::Server> server_;
    std::jthread serverThread_;
};

} // namespace zelvik::testing
