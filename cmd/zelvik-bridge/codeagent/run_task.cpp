#include "codeagent/run_task.h"

#include "agentcli/run_answer.h"
#include "base/text.h"
#include "generation/frames.h"
#include "lib/codebranch/codebranch.h"
#include "runs/chat_images.h"
#include "runs/dependencies.h"
#include "runs/run_diff.h"
#include "runs/worktree_commit.h"

namespace zelvik::codeagent {

using namespace airuntimeprotocol;

namespace {

class RunTask {
public:
    RunTask(Context const& context, RunTaskServices const& services, std::shared_ptr<runs::codeAgentRun> const& run,
        std::shared_ptr<generation::activeGen> const& generation)
        : context_(context)
        , services_(services)
        , run_(*run)
        , generation_(generation)
        , credentials_(run->credentials.currentCredentialGeneration())
        , isReadOnly_(run->record().Mode == "ask")
    {
    }

    void execute()
    {
        Result<> outcome;
        try {
            outcome = work();
        } catch (std::exception const& error) { // otherwise the run would count as running until the bridge exits
            outcome = fail("{}", error.what());
        }
        bool const interrupted = !outcome && context_.ended();
        end(std::move(outcome), interrupted);
    }

private:
    Result<> work()
    {
        auto const base
            = TRY(within("not a git repository (or detached HEAD)", runs::resolveCodeAgentBaseBranch(context_, run_)));
        return isReadOnly_ ? ask(base) : edit(base);
    }

    Result<> ask(std::string const& base)
    {
        auto const record = run_.record();
        progress(fmt::format("Asking {} in read-only mode", record.Cli));
        std::string folder = record.Workspace;
        if (usesThreadWorkspace(record))
            folder = TRY(threadWorkspace(record, base)).native();
        auto const images = TRY(imageFiles(folder));
        auto const task = taskWithImages(record, images.names());
        auto const turn = services_.runtimeTurns.runCodeAgentAdapterTurn(context_, run_, folder, task, generation_);
        return within(record.Cli + " exited",
            turn ? *turn : services_.tools.runAskTurn(context_, run_, folder, task, images.names(), onLine()));
    }

    Result<> edit(std::string const& base)
    {
        if (auto const branch = run_.record().Branch; codebranch::isProtectedBranch(branch))
            return fail("refusing to operate on protected branch {}", text::quote(branch));
        run_.change([](runs::RunRecord& record) { record.Mode = "simple"; });
        TRY(prepareFolder(base));
        (void)services_.runs.store.persistRunManifest(run_);

        auto const record = run_.record();
        progress(fmt::format("Running {} on the task", record.Cli));
        auto const worked = within(record.Cli + " exited", runTool(record));
        if (!worked && !context_.ended())
            return worked;

        saved_ = saveWork(record, base);
        return worked ? saved_ : worked;
    }

    // Commits what the tool has done, also if it was stopped or timed out. The tool has ended, so a stop does not
    // interrupt this.
    Result<> saveWork(runs::RunRecord const& record, std::string const& base)
    {
        auto const context = Context::background();
        auto committed = runs::commitWorktree(context, run_, "code-agent: " + record.Task);
        runs::finalizeDiff(context, run_, base, onLine());
        return committed;
    }

    Result<> prepareFolder(std::string const& base)
    {
        auto const record = run_.record();
        if (!record.WorktreeDir.empty()) {
            progress(fmt::format("Continuing isolated worktree on branch {}", record.Branch));
            return {};
        }
        Path folder;
        if (usesThreadWorkspace(record)) {
            progress(fmt::format("Preparing the thread workspace on branch {}", record.Branch));
            folder = TRY(threadWorkspace(record, base));
        } else {
            progress(fmt::format("Creating isolated worktree on branch {} off {}", record.Branch, base));
            folder = TRY(
                services_.runs.worktrees.setupWorktree(context_, record.Workspace, record.Branch, base, record.ID));
        }
        return useWorktree(context_, run_, folder, base, [&](std::string const& command) {
            progress(fmt::format("Preparing branch-matched dependencies with {}", command));
        });
    }

    Result<> runTool(runs::RunRecord const& record)
    {
        if (record.Cli == "opencode")
            return services_.openCode(context_, run_, record.Task, onLine());
        auto const& folder = record.runDir();
        auto const images = TRY(imageFiles(folder));
        auto const task = taskWithImages(record, images.names());
        if (auto const turn = services_.runtimeTurns.runCodeAgentAdapterTurn(context_, run_, folder, task, generation_))
            return *turn;
        return services_.tools.runEditTurn(context_, run_, folder, task, images.names(), onLine());
    }

    static bool usesThreadWorkspace(runs::RunRecord const& record)
    {
        return !record.Location.empty() && record.ConversationID != 0;
    }

    Result<Path> threadWorkspace(runs::RunRecord const& record, std::string const& base)
    {
        return services_.runs.worktrees.setupThreadWorkspace(
            context_, record.Workspace, record.Location, record.Branch, base, std::to_string(record.ConversationID));
    }

    Result<runs::ChatImageFiles> imageFiles(Path const& folder)
    {
        auto const images = run_.parameters().images;
        return within("prepare attached images",
            images ? runs::materializeCodexChatImages(folder, *images) : Result<runs::ChatImageFiles>());
    }

    // ---- Output

    ToolRuns::OnLine onLine()
    {
        return [this](std::string_view line) {
            generation_->record(generation::contentChunkFrame(line));
            if (run_.onOutput)
                run_.onOutput(line);
        };
    }

    void emitRuntime(std::string kind, EventData data)
    {
        generation_->record(
            generation::canonicalRuntimeFrame(newRuntimeEvent(std::move(kind), std::move(data), services_.clock)));
    }

    void progress(std::string message)
    {
        emitRuntime(EventKind::progressUpdated, { .Summary = message, .Message = message });
    }

    // ---- The end

    void end(Result<> outcome, bool interrupted)
    {
        auto const lifecycle = run_.lockLifecycle();
        if (!interrupted)
            close(outcome);
        else if (context_.cancelled() || isReadOnly_)
            outcome = closeStopped();
        else
            outcome = closeTimedOut();
        run_.credentials.releaseCredentialState(credentials_);
        run_.changeParameters([](runs::RunParameters& parameters) { parameters.images = nullptr; }); // up to 50 MiB
        generation_->record(generation::doneFrame);

        auto const record = run_.record();
        if (!interrupted || isReadOnly_) // what an interrupted edit run has printed is no answer
            agentcli::persistRunAnswer(services_.untilShutdown, services_.answers,
                std::to_string(record.ConversationID), record.Cli, *generation_);
        generation_->finish(outcome);
        if (auto const onFinished = std::exchange(run_.onFinished, nullptr))
            onFinished(record);
    }

    void close(Result<> const& outcome)
    {
        if (outcome)
            return saveState(runs::RunState::done);
        services_.runs.store.persistRunFailure(run_, outcome.error());
        emitRuntime(EventKind::error, { .Message = outcome.error().text(), .Code = "coding_harness_failed" });
    }

    Result<> closeStopped()
    {
        if (saved_)
            saveState(runs::RunState::stopped);
        else
            saveState(runs::RunState::error, saved_.error().text());
        emitRuntime(EventKind::statusChanged, { .Status = "stopped" });
        return saved_;
    }

    Result<> closeTimedOut()
    {
        saveState(runs::RunState::error, saved_ ? "remote run time limit reached" : saved_.error().text());
        emitRuntime(EventKind::error, { .Message = "Remote run time limit reached", .Code = "code_agent_timeout" });
        return saved_ ? context_.check() : saved_;
    }

    void saveState(std::string state, std::string error = {})
    {
        run_.change([&](runs::RunRecord& record) {
            record.State = std::move(state);
            record.Error = std::move(error);
            record.FinishedAt = { services_.clock.now() };
        });
        (void)services_.runs.store.persistRunManifest(run_); // a read-only run has no folder to save it in
    }

    Context const context_;
    RunTaskServices const& services_;
    runs::codeAgentRun& run_;
    std::shared_ptr<generation::activeGen> const generation_;
    std::uint64_t const credentials_;
    bool const isReadOnly_;
    Result<> saved_; // whether the changes of an edit run could be committed
};

} // namespace

Result<> useWorktree(Context const& context, runs::codeAgentRun& run, Path const& folder, std::string const& base,
    std::function<void(std::string const& command)> const& onInstall)
{
    run.change([&](runs::RunRecord& record) { record.WorktreeDir = folder; });
    auto const install = runs::prepareWorktreeDependencies(context, run.record().Workspace, folder, base);
    if (install.ran)
        onInstall(install.command);
    if (!install.ok)
        return fail("prepare branch-matched dependencies: {}", text::trim(install.output));
    return {};
}

void runCodeAgent(Context const& context, RunTaskServices const& services,
    std::shared_ptr<runs::codeAgentRun> const& run, std::shared_ptr<generation::activeGen> const& generation)
{
    RunTask(context, services, run, generation).execute();
}

} // namespace zelvik::codeagent
