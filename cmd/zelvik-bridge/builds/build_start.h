// Checks a build request and starts the build, or resumes a finished one.
#pragma once

#include "builds/build.h"
#include "llmserver/local_models.h"

namespace zelvik::builds {

// Both operations return the members of the response when the build's task has started. The task goes on whatever
// becomes of the context. An error has Cause::HttpStatus and the status of the response as its code; nothing has
// changed then.
class BuildStarter {
public:
    BuildStarter(BuildServices services, llmserver::LocalModels const& localModels)
        : services_(std::move(services))
        , runs_(services_.runs)
        , localModels_(localModels)
    {
    }

    Result<json::Object> start(Context const&, runs::codeAgentBuildRequest) const;

    // Continues a finished build in its worktree. Does nothing if the continuation attempt has already begun.
    Result<json::Object> resume(Context const&, runs::codeAgentResumeRequest) const;

private:
    Result<> checkRequest(Context const&, runs::codeAgentBuildRequest&) const;
    Result<> prepareRepository(Context const&, runs::codeAgentBuildRequest&) const;
    Result<> choosePlanner(runs::codeAgentBuildRequest&) const;

    // What the tool and the planner need besides the record, opened for use.
    struct Credentials {
        launch::SubscriptionEnvironment subscription;
        launch::openRouterOverride agent;
        launch::openRouterOverride planner;
    };
    Result<Credentials> openCredentials(runs::RunRecord&, runs::RunParameters&) const;

    Result<> startTask(std::shared_ptr<runs::codeAgentRun> const&, runs::codeAgentBuildRequest,
        std::shared_ptr<Cancellation> const& stop) const;

    BuildServices const services_;
    codeagent::RunStartServices const& runs_;
    llmserver::LocalModels const& localModels_;
};

} // namespace zelvik::builds
