#include "permission/ruleset.h"

#include "testing/error_text.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>

namespace zelvik::permission {
namespace {

using json::Array;
using json::Object;
using testing::errorText;

constexpr char noPush[] = "deny: The agent never pushes; promote via a reviewed pull request instead.";
constexpr char noProtected[] = "deny: Never operate on a protected branch (main, master, ...).";
constexpr char asksForSecrets[] = "ask: Touching credentials (.env, ~/.ssh, ~/.aws, tokens) always asks.";
constexpr char asksToDelete[] = "ask: Destructive delete outside the worktree needs your confirmation.";
constexpr char asksOutside[] = "ask: Writing outside the isolated worktree needs your confirmation.";
constexpr char asksAlways[] = "ask: Ask for everything is on for this session.";
constexpr char unknownCommand[] = "ask: Unrecognised command; confirm to run it.";
constexpr char commonCommand[] = "allow: Common build/test/dev command.";

std::string judge(permissionRuleset const& rules, char const* posture, char const* tool, Object const& input,
    std::string_view worktree = "/w/t")
{
    auto const [verdict, reason] = rules.evaluate(posture, deriveSignals(tool, input, worktree));
    return fmt::format("{}: {}", verdict, reason);
}

TEST(PermissionRules, JudgeCommands)
{
    std::tuple<char const*, char const*, char const*> const cases[] = {
        { "auto-outward", "git push origin feature", noPush },
        { "auto", "cd x && git  push", noPush },
        { "auto", "GIT PUSH", unknownCommand },
        { "auto", "git commit -m 'fix main loop'", noProtected },
        { "auto-outward", "rm -rf ~/tmp", asksToDelete },
        { "auto", "rm -rf build", unknownCommand },
        { "auto-outward", "cat .env", asksForSecrets },
        { "auto", "npm test", commonCommand },
        { "auto", " CI=1 A=b npm test", commonCommand },
        { "auto", "git log HEAD~1", commonCommand },
        { "ask", "npm test", asksAlways },
        { " Unknown ", "npm test", commonCommand },
        { "auto", "curl https://example.com", "ask: Network/web access is outward-facing." },
        { "auto-outward", "curl https://example.com", "allow: Outward action - surfaced as a notice." },
        { "auto-accept-edits", "ls", "ask: Only edits proceed automatically; confirm to continue." },
    };
    for (auto const& [posture, command, ruling] : cases)
        EXPECT_EQ(judge(defaultRuleset(), posture, "bash", { { "command", command } }), ruling) << command;
}

TEST(PermissionRules, JudgeOtherTools)
{
    struct {
        char const* posture;
        char const* tool;
        Object input;
        char const* ruling;
    } const cases[] = {
        { "auto", "Read", { { "file_path", "/etc/hosts" } }, "allow: Read-only." },
        { "ask", "Read", { { "file_path", "/etc/hosts" } }, asksAlways },
        { "ask", "Read", { { "file_path", "src/a.cpp" } }, "allow: Reading files in the worktree is safe." },
        { "ask", "Glob", {}, asksAlways },
        { "auto-outward", "Read", { { "file_path", "src/SecretStore.go" } }, asksForSecrets },
        { "auto", "Write", { { "file_path", "/w/t/a" } }, "allow: Edit contained to the worktree." },
        { "auto-outward", "Write", { { "filePath", "../a" } }, asksOutside },
        { "auto-outward", "MultiEdit", { { "paths", Array { "/w/t/a", 7, " ", "/w/t2/a" } } }, asksOutside },
        { "auto", "WebFetch", { { "url", "x" } }, "ask: Network/web access is outward-facing." },
        { "auto", "mcp__zelvik__video_transcribe", {}, "allow: Video Studio action within your Zelvik workspace." },
        { "auto", "Deploy", { { "path", 5 }, { "paths", "x" } }, "ask: Outward-facing action; confirm to proceed." },
        { "auto-outward", "Deploy", {}, "allow: Auto-approved; surfaced as a notice." },
    };
    for (auto const& [posture, tool, input, ruling] : cases)
        EXPECT_EQ(judge(defaultRuleset(), posture, tool, input), ruling) << posture << " " << tool;
}

TEST(PermissionRules, ClassifyPaths)
{
    std::tuple<char const*, char const*, char const*> const cases[] = {
        { "/w/t", "/w/t", "inside-worktree" },
        { "a/../b", "/w/t/", "inside-worktree" },
        { "/w/t2/a", "/w/t", "outside-worktree" },
        { "../a", "/w/t", "outside-worktree" },
        { "/w/t/../x", "/w/t", "outside-worktree" },
        { "/W/T/a", "/w/t", "outside-worktree" },
        { R"(C:\Users\Me\wt\src\a.go)", "c:/users/me/wt", "inside-worktree" },
        { R"(src\a.go)", "c:/users/me/wt", "inside-worktree" },
        { "a", "", "outside-worktree" },
        { "config/.ENVrc", "/w/t", "secrets" },
    };
    for (auto const& [path, worktree, scope] : cases)
        EXPECT_EQ(classifyPath(path, worktree), scope) << path;
}

TEST(PermissionRules, SignaturesNameTheProgramAndTheStrongestScope)
{
    std::pair<char const*, char const*> const commands[] = {
        { "CI=1 npm test", "Bash:npm:inside-worktree" },
        { "git log HEAD~1", "Bash:git:outside-worktree" },
        { "cat ~/.ssh/config", "Bash:cat:secrets" },
        { "./a=b run", "Bash:./a=b:inside-worktree" },
        { " A=1 ", "Bash::inside-worktree" },
    };
    for (auto const& [command, signature] : commands)
        EXPECT_EQ(sessionSignature(deriveSignals("Bash", { { "command", command } }, "/w/t")), signature);
    EXPECT_EQ(sessionSignature(deriveSignals("Read", { { "path", "/x" } }, "/w/t")), "Read:outside-worktree");
    EXPECT_EQ(sessionSignature(deriveSignals("Glob", {}, "")), "Glob:inside-worktree");
    EXPECT_TRUE(isReadOnlyTool(" notebookread "));
}

TEST(SyncedRules, AreRefusedWithTheFirstFault)
{
    std::pair<char const*, char const*> const cases[] = {
        { R"({"safetyFloor":[{"verdict":"maybe"}]})", R"(safetyFloor: rule 0: invalid verdict "maybe")" },
        { R"({"postures":{"auto":[{"verdict":"ask"},{"verdict":"ask","command":"("}]}})",
            R"(posture "auto": rule 1: bad command regex: missing ): ()" },
        { R"({"postures":{"free":[]}})", R"(ruleset names unsupported posture "free")" },
        { R"({"postures":{"auto":[],"Auto":[]}})", R"(ruleset defines posture "auto" twice)" },
        { R"({"safetyFloor":[]})", "ruleset has no postures" },
    };
    for (auto const& [body, error] : cases)
        EXPECT_EQ(errorText(parseRuleset(body)), error);
    EXPECT_THAT(errorText(parseRuleset("[]")), ::testing::StartsWith("ruleset JSON: "));
    EXPECT_EQ(errorText(parseRuleset(readFile(ZELVIK_SAMPLE_WORKSPACE "/permission_ruleset.json").value())), "");
}

TEST(SyncedRules, ReplaceThePosturesButNotTheSafetyFloor)
{
    testing::TemporaryHome const home;
    auto const cache = OpenDB(home / "cache.db").value();
    auto const store = [&](std::string_view body) {
        EXPECT_TRUE(cache->write(Context::background(), [&](sqlite::Connection& connection) -> Result<> {
            TRY(connection.run(
                "INSERT OR REPLACE INTO permission_ruleset_cache (id, version, body, cached_at) VALUES (1, 1, ?, '')",
                body));
            return {};
        }));
        return resolveRuleset(*cache);
    };
    Object const list { { "command", "ls" } };
    for (auto const* unusable : { " ", "{", R"({"postures":{}})" })
        EXPECT_EQ(judge(store(unusable), "auto", "Bash", list), commonCommand);

    auto const rules = store(R"({"safetyFloor":[{"verdict":" Allow ","reason":"all"}],
        "Postures":{" AUTO ":[{"tools":["write"],"sizeOver":3,"verdict":"deny","reason":"large"}]}})");
    EXPECT_EQ(judge(rules, "auto", "Bash", { { "command", "git push" } }), noPush);
    EXPECT_EQ(judge(rules, "auto", "Bash", list), "allow: all");

    auto const sized = store(R"({"postures":{"auto":[
        {"tools":["write"],"pathScope":" inside-worktree ","network":false,"sizeOver":3,"verdict":"deny","reason":"large"}]}})");
    EXPECT_EQ(judge(sized, "auto", "Write", { { "path", "a" }, { "content", "1234" } }), "deny: large");
    EXPECT_EQ(judge(sized, "auto", "Write", { { "path", "a" }, { "content", "123" } }),
        "ask: No matching rule; asking to be safe.");
    EXPECT_EQ(judge(sized, "ask", "Read", { { "path", "a" } }), "ask: No matching rule; asking to be safe.");
}

} // namespace
} // namespace zelvik::permission
