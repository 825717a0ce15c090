// The stages of a build on a real repository, with providers that answer by role.
#pragma once

#include "completions/test_completions.h"
#include "runs/run.h"

namespace zelvik::testing {

class TestStages : public TestCompletions {
protected:
    using Turn = FakeAdapter::Turn;

    static std::string roleOf(Turn const& turn) // from the request id, "lifecycle:<role>:<number>"
    {
        return std::string(text::split(turn.request.RequestID, ':').at(1));
    }

    // The only change of the run is judged by "claude", which also is its coding tool.
    runs::codeAgentRun run { { .ID = "run-1",
                                 .Workspace = project,
                                 .Cli = "claude",
                                 .ConversationID = 7,
                                 .Planner = "claude",
                                 .PlannerModel = "model-a" },
        {}, [] {} };

    // "<role> <failure code>" for each stage of the run; "ok" stands for none.
    Lines stages() const
    {
        Lines lines;
        for (auto const& stage : run.snapshotLifecycleEvidence())
            lines.push_back(fmt::format("{} {}", stage.Role, stage.Failure ? stage.Failure->Code : "ok"));
        return lines;
    }

    // What a provider can do wrong, and the failure that the stage's evidence then shows.
    struct Fault {
        char const* failure;
        FakeAdapter::Script script;
    };

    // With an answer that would pass if the provider had kept the rules.
    static std::vector<Fault> faults(std::string const& passingAnswer)
    {
        using namespace airuntimeprotocol;
        return {
            { "rate_limited",
                [=](Turn& turn) {
                    turn.emit(EventKind::messageCompleted, { .Text = passingAnswer, .Role = "assistant" });
                    turn.emit(EventKind::error, { .Message = "HTTP 429", .Code = "rate_limited" });
                    turn.emit(EventKind::statusChanged, { .Status = "failed" });
                } },
            { "workspace_mutation",
                [=](Turn& turn) {
                    GitSandbox::write(Path(turn.request.WorkingDirectory) / "README", "Mended by the judge");
                    turn.answer(passingAnswer);
                } },
            { "interaction_required",
                [=](Turn& turn) {
                    turn.emit(EventKind::messageCompleted, { .Text = passingAnswer, .Role = "assistant" });
                    turn.emit(EventKind::approvalRequested, { .Approval = ApprovalEvent { "a1", "shell" } });
                } },
            { "completion", // ends without saying how
                [=](Turn& turn) {
                    turn.emit(EventKind::messageCompleted, { .Text = passingAnswer, .Role = "assistant" });
                    turn.emit(EventKind::statusChanged, { .Status = "running" });
                } },
        };
    }
};

} // namespace zelvik::testing
