// What the two fake model servers share: the command line, the script, the records and the HTTP server.
#pragma once

#include "net/http.h"
#include "testing/model_servers/script.h"

#include <mutex>

namespace zelvik::testing {

class FakeServer {
public:
    // Reads the script and records the start. Exits if the model file is missing or the script says so.
    FakeServer(int count, char** arguments, std::string_view modelFlag);

    ModelScript const& script() const { return script_; }
    bool hasFlag(std::string_view) const;
    std::string flagValue(std::string_view) const;
    bool isReady() const;

    // Records a POST request and returns its scripted response, if there is one.
    std::optional<ModelResponse> record(ModelRequest const&);

    [[noreturn]] void serve(http::Handler) const;

private:
    std::vector<std::string> const arguments_;
    Path const model_;
    SteadyTime const startedAt_ = SteadyClock::now();
    ModelScript script_;
    std::mutex mutex_; // guards requestCount_ and the requests file
    std::size_t requestCount_ = 0;
};

// The parts of a step that come before and after its output. Both fail when the client leaves.
Result<> beginStep(Context const&, ModelStep const&);
Result<> endStep(Context const&, ModelStep const&);

// Runs the steps of a response that isn't streamed, and returns their joined content.
Result<std::string> runSteps(Context const&, ModelResponse const&);

inline bool hasOwnBody(ModelResponse const& response)
{
    return response.status != 200 || !response.body.empty();
}

} // namespace zelvik::testing
