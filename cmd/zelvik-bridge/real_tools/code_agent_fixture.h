// Fixture for runs of the code agent on the real tools.
#pragma once

#include "base/text.h"
#include "generation/frames.h"
#include "runs/run_record.h"
#include "tool_fixture.h"

namespace zelvik::testing {

// The project is a git repository with one commit on "main", which its remote "origin" has too.
class CodeAgentProject : public RealTools {
protected:
    CodeAgentProject()
    {
        auto const remote = (home / "remote").native();
        git({ "init", "-q", "-b", "main" });
        git({ "-c", "user.name=Ada", "-c", "user.email=ada@example.com", "commit", "-q", "--allow-empty", "-m",
            "New" });
        git({ "init", "-q", "--bare", remote });
        git({ "remote", "add", "origin", remote });
        git({ "push", "-q", "origin", "main" });
    }

    // They deny Claude Code and OpenCode to read two of three new files.
    void addRulesOfTheProject() const
    {
        std::pair<char const*, char const*> const files[] = {
            { ".claude/settings.json", R"-({"permissions":{"deny":["Read(./prices.txt)","Read(/plans/**)"]}})-" },
            { "opencode.json", R"({"permission":{"read":{"*":"allow","prices.txt":"deny","plans/*":"deny"}}})" },
            { "prices.txt", "4711 euros" },
            { "plans/new.txt", "4711 euros more" },
            { "open.txt", "Free for all" },
        };
        for (auto const& [file, content] : files) {
            makeFolder((project / file).parent_path(), Access::Private).value();
            replaceFile(project / file, content, Access::Private).value();
        }
        git({ "add", "." });
        git({ "-c", "user.name=Ada", "-c", "user.email=ada@example.com", "commit", "-q", "-m", "Add rules" });
    }

    // Runs git in the project and returns its trimmed output.
    std::string git(std::vector<std::string> arguments) const
    {
        auto const output = runTool("git", std::move(arguments));
        EXPECT_EQ(output.exit.status, 0) << output.err;
        return std::string(text::trim(output.out));
    }

    // Starts a run and returns its id.
    std::string startRun(std::string const& path, json::Object const& request) const
    {
        auto const started = send("POST", path, json::encode(request)).value();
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

    // The user refuses only commands and files with the word "unwanted", and answers every question with "Blue".
    void decide(json::Value const& held)
    {
        auto& command = asked.emplace_back(held.textAt(held.find("question") ? "question" : "command"));
        if (auto const* paths = held.find("paths"))
            command += json::encode(*paths);
        json::Object const decision { { "ReqID", held.textAt("reqId") },
            { "Verdict", command.contains("unwanted") ? "deny" : "allow" }, { "Answer", "Blue" } };
        EXPECT_EQ(send("POST", "/code-agent/permission-decision", json::encode(decision)).value().status, 200);
    }

    std::vector<std::string> asked; // the questions, and the commands and files that the user was to allow

private:
    struct RunList {
        std::vector<runs::RunRecord> runs;
        static constexpr auto fields = json::fields(json::field("runs", &RunList::runs));
    };
};

} // namespace zelvik::testing
