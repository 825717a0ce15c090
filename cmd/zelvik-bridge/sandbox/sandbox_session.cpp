#include "sandbox/sandbox_session.h"

#include "base/log.h"
#include "sandbox/model_access.h"

namespace zelvik::sandbox {

void SessionFiles::close(Log& log)
{
    socket->close();
    if (auto const closed = projection->Close(); !closed)
        log("sandbox worktree projection cleanup failed: {}", closed.error().text());
}

Result<> sandboxSession::RunTask(
    Context const& context, std::string const& prompt, containers::LineCallback const& onLine)
{
    auto task = container_.task;
    task.text = prompt;
    auto const tool = agentcli::withoutNuls(sandboxInvocation(task, container_.toolOptions));
    auto worked = container_.client.Exec(context,
        { .Container = container_.name,
            .Workdir = container_.files->projection->Workdir,
            .Argv = tool.arguments,
            .Input = tool.input },
        onLine);
    // The tool takes that for a sign-in that has ended.
    if (!worked && container_.isUsedUp && container_.isUsedUp())
        return fail("this run has used up its requests to the model, {} in {} hours; follow up on it to go on",
            maxModelRequests, modelAccessLifetime.count());
    return worked;
}

void sandboxSession::stop()
{
    if (!std::exchange(stopped_, true))
        container_.client.Stop(container_.name);
}

void sandboxSession::Close()
{
    stop();
    container_.registry.Remove(container_.name);
    container_.files->close(container_.log);
}

} // namespace zelvik::sandbox
