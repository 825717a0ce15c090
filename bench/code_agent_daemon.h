// A daemon with a git repository, and with a coding tool that is a shell script.
#pragma once

#include "base/json.h"
#include "net/http_client.h"
#include "programs.h"
#include "testing/fake_tools.h"

namespace zelvik::bench {

class CodeAgentDaemon {
public:
    static constexpr char internalSecret[] = "bench";

    // Creates the files of the repository and commits them. The script is what the tool does in a run.
    static Result<std::unique_ptr<CodeAgentDaemon>> start(int fileCount, std::string_view script);

    int port() const { return server_->port(); }
    Path const& home() const { return tools_.home(); }

    // Git in the repository, with the daemon's environment.
    Result<> git(std::vector<std::string> arguments, std::string input = {}) const;

    Result<std::string> startRun() const; // returns its id
    // Calls the listener with each piece of the run's event stream until that ends, or the listener fails.
    Result<> attach(std::string const& run, std::function<Result<>(std::string_view piece)> const& onPiece) const;
    Result<> discard(std::string const& run) const;

private:
    CodeAgentDaemon() = default;
    std::vector<std::string> environment() const;
    Result<json::Value> post(std::string_view path, json::Object body) const;

    testing::FakeTools tools_;
    Path const repository_ = tools_.home() / "repository";
    std::unique_ptr<LocalServer> server_;
};

} // namespace zelvik::bench
