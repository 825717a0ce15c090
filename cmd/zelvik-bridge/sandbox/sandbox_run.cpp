#include "sandbox/sandbox_run.h"

#include "agentcli/run_answer.h"
#include "base/text.h"
#include "containers/run_loop.h"
#include "generation/frames.h"
#include "lib/codebranch/codebranch.h"
#include "runs/run_work.h"

namespace zelvik::sandbox {

namespace {

class SandboxRun {
public:
    SandboxRun(Context const& context, SandboxRunServices const& services,
        std::shared_ptr<runs::codeAgentRun> const& run, std::shared_ptr<generation::activeGen> const& generation)
        : stop_(context)
        , onShutdown_(services.engine.untilShutdown(), [this] { stop_.cancel(); })
        , services_(services)
        , run_(*run)
        , generation_(*generation)
        , credentials_(run->credentials.currentCredentialGeneration())
    {
    }

    void execute()
    {
        auto const worked = runs::guarded([this] { return work(); });
        if (session_)
            session_->stop(); // it could still change files
        auto const saved = runs::guarded([this] { return runs::saveRunWork(run_, emitter()); });
        end(runs::RunEnd::of(context(), worked, saved));
        if (session_)
            session_->Close();
        run_.credentials.releaseCredentialState(credentials_);
    }

private:
    Context const& context() const { return stop_.context(); }

    Result<> work()
    {
        auto const base
            = TRY(within("not a git repository (or detached HEAD)", runs::resolveCodeAgentBaseBranch(context(), run_)));
        auto const record = run_.record();
        if (codebranch::isProtectedBranch(record.Branch))
            return fail("refusing to operate on protected branch {}", text::quote(record.Branch));
        run_.change([](runs::RunRecord& changed) { changed.Mode = "simple"; });
        emit(fmt::format("Creating isolated worktree on branch {} off {}\n", record.Branch, base));
        TRY(services_.runs.worktrees.setupWorktree(context(), run_, base));

        emit("Starting the sandbox container...\n");
        session_ = TRY(services_.engine.startSandboxSession(context(), run_, emitter()));
        emit(fmt::format("Running {} in the sandbox...\n\n", record.Cli));
        auto const outcome = iterate(run_.prompt());
        iterations_ = outcome.Iterations;
        if (outcome.Completed)
            return {};
        TRY(context().check());
        runs::recordFailureCause(run_, "", containers::outputOf(*outcome.Err));
        return fail(*outcome.Err);
    }

    containers::LoopResult iterate(std::string const& task)
    {
        auto const config = services_.config.snapshot();
        auto const iteration
            = [&](Context const& iterationContext, int number, containers::LineCallback const& onLine) {
                  return session_->RunTask(
                      iterationContext, containers::IterationPrompt(task, number), [&](std::string_view line) {
                          onLine(line);
                          if (!containers::IsCompletionMarker(line))
                              emit(fmt::format("{}\n", line));
                      });
              };
        containers::LoopOpts const options { .MaxIterations = config.sandbox_max_iterations,
            .IdleTimeout = std::chrono::seconds(config.sandbox_idle_timeout_secs),
            .LastRequest = [this] { return session_->lastRequest(); } };
        return containers::RunLoop(context(), options, iteration, emitter(), services_.clock);
    }

    void end(runs::RunEnd const& how)
    {
        auto const lifecycle = run_.lockLifecycle();
        if (!how.error.empty())
            emit(fmt::format("\nerror: {}\n", how.error));
        else if (how == runs::RunEnd::Kind::Stopped)
            emit("\nrun stopped\n");
        else
            emit(fmt::format("\n[sandbox] completed in {} iteration(s)\n", iterations_));
        (void)services_.runs.store.persistRunEnd(run_, how);
        generation_.record(generation::doneFrame);
        auto const record = run_.record();
        agentcli::persistRunAnswer(services_.engine.untilShutdown(), services_.answers,
            std::to_string(record.ConversationID), record.Cli, generation_);
        generation_.finish(how.outcome());
        if (auto const onFinished = std::exchange(run_.onFinished, nullptr))
            onFinished(record);
    }

    void emit(std::string_view text)
    {
        generation_.record(generation::contentChunkFrame(text));
        if (run_.onOutput)
            run_.onOutput(text);
    }
    Emit emitter()
    {
        return [this](std::string_view text) { emit(text); };
    }

    Cancellation stop_;
    OnCancel const onShutdown_;
    SandboxRunServices const& services_;
    runs::codeAgentRun& run_;
    generation::activeGen& generation_;
    std::uint64_t const credentials_;
    std::unique_ptr<sandboxSession> session_; // null before the container runs
    int iterations_ = 0;
};

} // namespace

void runSandboxAgent(Context const& context, SandboxRunServices const& services,
    std::shared_ptr<runs::codeAgentRun> const& run, std::shared_ptr<generation::activeGen> const& generation)
{
    SandboxRun(context, services, run, generation).execute();
}

} // namespace zelvik::sandbox
