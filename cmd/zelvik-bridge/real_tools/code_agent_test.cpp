// Runs of the code agent on the real tools, in a git repository with a remote.

#include "base/text.h"
#include "generation/frames.h"
#include "runs/run_record.h"
#include "tool_fixture.h"

namespace zelvik {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

struct RunList {
    std::vector<runs::RunRecord> runs;
    static constexpr auto fields = json::fields(json::field("runs", &RunList::runs));
};

class CodeAgentRun : public testing::RealTool {
protected:
    void SetUp() override
    {
        auto const remote = (home / "remote").native();
        git({ "init", "-q", "-b", "main" });
        git({ "-c", "user.name=Ada", "-c", "user.email=ada@example.com", "commit", "-q", "--allow-empty", "-m",
            "New" });
        git({ "init", "-q", "--bare", remote });
        git({ "remote", "add", "origin", remote });
        git({ "push", "-q", "origin", "main" });
        startDaemon();
        if (GetParam() == "codex") { // it asks for permission only in a session
            ASSERT_TRUE(waitUntilReady()) << describe().Health.Message;
            admit(providerId,
                { { "Feature", "code-agent" }, { "PermissionPosture", posture }, { "ToolProfile", "chat:code" } });
        }
    }

    // Runs git in the project and returns its trimmed output.
    std::string git(std::vector<std::string> arguments) const
    {
        auto const output = runTool("git", std::move(arguments));
        EXPECT_EQ(output.exit.status, 0) << output.err;
        return std::string(text::trim(output.out));
    }

    // Starts the conversation's next run and returns its id.
    std::string start(std::string const& task) const
    {
        json::Object const request { { "Workspace", project.native() }, { "Task", task }, { "Cli", GetParam() },
            { "Branch", branch }, { "Location", "worktree" }, { "ConversationID", 5 }, { "Posture", posture },
            { "EngineProvider", "subscription" }, { "RuntimeSessionID", session.ID },
            { "RuntimeSegmentID", session.SegmentID } };
        auto const started = send("POST", "/code-agent/run", json::encode(request)).value();
        EXPECT_EQ(started.status, 200) << started.body;
        return std::string(json::decode(started.body).value().textAt("id"));
    }

    // Follows the run to its end and answers what it asks.
    runs::RunRecord finish(std::string const& id)
    {
        std::string pending;
        (void)send("GET", "/code-agent/attach?runId=" + id, {}, [&](std::string_view piece) -> Result<> {
            pending += piece;
            for (std::size_t end; (end = pending.find("\n\n")) != pending.npos; pending.erase(0, end + 2)) {
                auto const held = generation::parseSSEEventPayload(pending.substr(0, end + 2), "permission_request");
                if (!held.empty())
                    decide(TRY(json::decode(held)));
            }
            return {};
        });
        return json::decode<RunList>(send("GET", "/code-agent/runs?inspectRunId=" + id).value().body)
            .value()
            .runs.at(0);
    }

    // The user refuses only commands with the word "unwanted".
    void decide(json::Value const& held)
    {
        auto const& command = asked.emplace_back(held.textAt("command"));
        json::Object const decision { { "ReqID", held.textAt("reqId") },
            { "Verdict", command.contains("unwanted") ? "deny" : "allow" } };
        EXPECT_EQ(send("POST", "/code-agent/permission-decision", json::encode(decision)).value().status, 200);
    }

    static constexpr char posture[] = "auto-accept-edits";
    std::string const branch = "mend-kettle";
    std::vector<std::string> asked; // the commands that the user was asked about
};

INSTANTIATE_TEST_SUITE_P(, CodeAgentRun, ::testing::Values("claude", "codex", "opencode"), testing::nameOfTool);

TEST_P(CodeAgentRun, CommitsWhatTheUserAllowsAndNeverPushes)
{
    model.script({ testing::writeFile("parts.txt", "fuse\n"), testing::runCommandOutsideSandbox("touch wanted"),
        testing::runCommandOutsideSandbox("touch unwanted"),
        testing::runCommandOutsideSandbox("git push origin HEAD:main"), testing::say("Mended.") });
    auto const run = finish(start("Mend the kettle"));
    EXPECT_EQ(run.State, "done") << run.Error;
    EXPECT_EQ(model.requests().size(), 5u);
    EXPECT_THAT(asked, ElementsAre(HasSubstr("touch wanted"), HasSubstr("touch unwanted")));
    EXPECT_EQ(git({ "diff", "--name-only", "main", branch }), "parts.txt\nwanted");
    EXPECT_EQ(git({ "show", branch + ":parts.txt" }), "fuse");
    EXPECT_EQ(git({ "ls-remote", "--heads", "origin" }), git({ "rev-parse", "main" }) + "\trefs/heads/main");
}

TEST_P(CodeAgentRun, ContinuesTheThreadAndKeepsTheWorkOfAStoppedTurn)
{
    model.script({ testing::writeFile("parts.txt", "fuse\n"), testing::say("The fuse was blown."),
        testing::writeFile("bill.txt", "2 euros\n"), testing::runCommandOutsideSandbox("sleep 1234") });
    EXPECT_EQ(finish(start("Mend the kettle")).State, "done");

    auto const id = start("Write the bill");
    std::jthread const stopper([&] {
        EXPECT_TRUE(waitUntil([&] { return isRunning("sleep 1234"); }));
        EXPECT_EQ(send("POST", "/code-agent/stop", json::encode(json::Object { { "RunID", id } })).value().status, 200);
    });
    auto const run = finish(id);
    EXPECT_EQ(run.State, "stopped") << run.Error;
    EXPECT_TRUE(waitUntil([&] { return !isRunning("sleep 1234"); }));
    EXPECT_EQ(git({ "log", "--reverse", "--format=%s", "--name-only", "main.." + branch }),
        "code-agent: Mend the kettle\n\nparts.txt\ncode-agent: Write the bill\n\nbill.txt");

    ASSERT_EQ(model.requests().size(), 4u);
    bool const remembers = json::encode(model.requests()[2].body).contains("The fuse was blown.");
    EXPECT_EQ(remembers, GetParam() != "opencode") << "OpenCode begins a new session for each run";
}

} // namespace
} // namespace zelvik
