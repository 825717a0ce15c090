#include "builds/build_task.h"

#include "agentcli/run_answer.h"
#include "base/text.h"
#include "builds/build_steps.h"
#include "codeagent/terminal_result.h"
#include "generation/frames.h"
#include "lib/codebranch/codebranch.h"
#include "lifecycle/verification_commands.h"
#include "opencode/engine_backend.h"
#include "runs/run_diff.h"
#include "runs/sandbox_limit.h"

namespace zelvik::builds {

using namespace airuntimeprotocol;

namespace {

std::string_view plannerReason(std::string_view requested, std::string_view effective)
{
    if (requested == "local" && effective == "cloud")
        return "no local model is installed, so planning fell back to the hosted model";
    if (requested == "opencode" && effective == "local")
        return "the OpenCode planner targets the on-device model, so planning runs locally";
    return "the requested planner was unavailable, so planning used the resolved alternative";
}

class BuildTask {
public:
    BuildTask(Context const& context, BuildServices const& services, std::shared_ptr<runs::codeAgentRun> const& run,
        runs::codeAgentBuildRequest request, std::shared_ptr<generation::activeGen> const& generation)
        : context_(context)
        , services_(services.runs)
        , runs_(services.runs.task.runs)
        , run_(*run)
        , build_ { services, *run, generation, std::move(request), {}, {} }
        , credentials_(run->credentials.currentCredentialGeneration())
    {
    }

    void execute()
    {
        auto outcome = guarded(&BuildTask::prepare);
        bool const isPrepared = outcome.has_value();
        if (isPrepared)
            outcome = guarded(&BuildTask::work);
        build_.sandbox = nullptr; // ends the container
        end(outcome, isPrepared);
        run_.credentials.releaseCredentialState(credentials_);
    }

private:
    // An exception must not end the task: the run would count as running until the bridge exits.
    Result<> guarded(Result<> (BuildTask::*step)())
    {
        try {
            return (this->*step)();
        } catch (std::exception const& error) {
            return fail("{}", error.what());
        }
    }

    // ---- Before the loop

    Result<> prepare()
    {
        build_.base
            = TRY(within("not a git repository (or detached HEAD)", runs::resolveCodeAgentBaseBranch(context_, run_)));
        if (auto const branch = run_.record().Branch; codebranch::isProtectedBranch(branch))
            return fail("refusing to operate on protected branch {}", text::quote(branch));
        recordPlanner();
        TRY(prepareWorktree());
        (void)runs_.store.persistRunManifest(run_); // as soon as there is work that could be resumed

        if (run_.record().Transport == runs::sandboxTransport) {
            build_.emitText("Starting the sandbox container...\n");
            build_.sandbox = TRY(build_.services.startSandbox(context_, run_, emitText()));
        }
        return pinCommands();
    }

    void recordPlanner()
    {
        auto const& request = build_.request;
        run_.change([&](runs::RunRecord& record) {
            record.Mode = "autonomous";
            record.Planner = request.Planner;
            record.PlannerModel = text::trim(request.PlannerModel);
            record.PlannerReasoningEffort = opencode::normalizeReasoningEffort(request.PlannerReasoningEffort);
        });
        auto const requested = text::trim(request.PlannerRequested);
        if (!requested.empty() && requested != request.Planner)
            build_.emitFrame({ { "type", "planner" }, { "requested", requested }, { "effective", request.Planner },
                { "reason", plannerReason(requested, request.Planner) } });
    }

    Result<> prepareWorktree()
    {
        auto const record = run_.record();
        if (build_.request.Resume && runs::dirExists(record.WorktreeDir)) {
            build_.emitText(fmt::format("Resuming on the existing worktree (branch {})\n", record.Branch));
            return {};
        }
        build_.emitText(fmt::format("Creating isolated worktree on branch {} off {}\n", record.Branch, build_.base));
        auto const folder
            = TRY(runs_.worktrees.setupWorktree(context_, record.Workspace, record.Branch, build_.base, record.ID));
        return codeagent::useWorktree(
            context_, runs_.store, run_, folder, build_.base, [&](std::string const& command) {
                build_.emitText(fmt::format("Preparing branch-matched dependencies with {}\n", text::quote(command)));
            });
    }

    Result<> pinCommands()
    {
        auto& request = build_.request;
        request.Workspace = run_.record().runDir();
        lifecycle::pinVerificationCommands(run_, request, lifecycle::detectBuildTestCommands(request.Workspace));
        TRY(within("persist verification commands", runs_.store.persistRunManifest(run_)));
        if (!request.BuildCmd.empty() || !request.TestCmd.empty())
            build_.emitText(fmt::format(
                "Gate commands - build: {} test: {}\n", text::quote(request.BuildCmd), text::quote(request.TestCmd)));
        return {};
    }

    // ---- The loop

    // Fails if the build has, also if it has only been unable to sum up its changes.
    Result<> work()
    {
        BuildSteps steps(context_, build_);
        auto report = autonomousLoop(context_, build_.request, steps.deps(), build_.request.Caps.MaxIterations,
            std::bind_front(&Build::emitFrame, &build_), emitText());
        auto const agentError = report.AgentError;
        isStopped_ = report.Stopped;
        run_.change([&](runs::RunRecord& record) { record.Report = std::move(report); });

        build_.sandbox = nullptr; // it could still change files
        if (isStopped_ || !agentError.empty())
            (void)commitIteration(build_); // otherwise nobody would see what the tool has done until then
        runs::finalizeDiff(Context::background(), run_, build_.base, emitText());
        return agentError.empty() ? Result<>() : fail("{}", agentError);
    }

    // ---- The end

    void end(Result<> outcome, bool isPrepared)
    {
        auto const lifecycle = run_.lockLifecycle();
        if (!isPrepared && context_.cancelled()) { // stopped before the loop could say so
            isStopped_ = true;
            outcome = {};
        }
        run_.change([&](runs::RunRecord& record) {
            record.State = !outcome ? runs::RunState::error
                : isStopped_        ? runs::RunState::stopped
                                    : runs::RunState::done;
            record.Error = outcome ? "" : outcome.error().text();
            record.FinishedAt = { services_.task.clock.now() };
        });
        auto const saved = runs_.store.persistRunManifest(run_);
        if (!saved && isPrepared)
            services_.log(
                "[code-agent] terminal manifest persistence failed run={}: {}", run_.id(), saved.error().text());

        auto& generation = *build_.generation;
        if (!outcome && !isPrepared)
            build_.emitText(fmt::format("\nerror: {}\n", outcome.error().text()));
        if (isStopped_)
            generation.record(generation::canonicalRuntimeFrame(
                codeagent::newRuntimeEvent(EventKind::statusChanged, { .Status = "stopped" }, services_.task.clock)));
        generation.record(generation::doneFrame);
        auto const record = run_.record();
        agentcli::persistRunAnswer(services_.task.untilShutdown, services_.task.answers,
            std::to_string(record.ConversationID), record.Cli, generation);
        generation.finish(outcome);
        if (saved && isPrepared)
            codeagent::postTerminalResult(services_.task.untilShutdown, run_, services_.log, build_.services.clock);
        if (auto const onFinished = std::exchange(run_.onFinished, nullptr))
            onFinished(record);
    }

    EmitText emitText() const { return std::bind_front(&Build::emitText, &build_); }

    Context const& context_;
    codeagent::RunStartServices const& services_;
    runs::Runs& runs_;
    runs::codeAgentRun& run_;
    Build build_;
    std::uint64_t const credentials_;
    bool isStopped_ = false;
};

} // namespace

void runAutonomousBuild(Context const& context, BuildServices const& services,
    std::shared_ptr<runs::codeAgentRun> const& run, runs::codeAgentBuildRequest request,
    std::shared_ptr<generation::activeGen> const& generation)
{
    BuildTask(context, services, run, std::move(request), generation).execute();
}

} // namespace zelvik::builds
