#include "permission/rules.h"

#include <gmock/gmock.h>

namespace zelvik::permission {
namespace {

using ::testing::HasSubstr;

RuleResult decide(std::string_view posture, std::string_view tool, std::string_view input)
{
    auto const arguments = json::decode<json::Object>(input).value();
    return defaultRuleset().evaluate(posture, deriveSignals(tool, arguments, "/w/t"));
}

TEST(PermissionRules, DecideByPosture)
{
    struct {
        char const* posture;
        char const* tool;
        char const* input;
        char const* verdict;
        char const* reason;
    } const cases[] = {
        // The safety floor holds under every posture.
        { "auto-outward", "Bash", R"({"command":"git push origin feature"})", "deny", "The agent never pushes" },
        { "auto-outward", "bash", R"({"command":"git commit -m 'fix main loop'"})", "deny", "protected branch" },
        { "auto-outward", "Bash", R"({"command":"rm -rf ~/tmp"})", "ask", "Destructive delete" },
        { "auto", "Read", R"({"file_path":"src/SecretStore.go"})", "ask", "Touching credentials" },
        { "auto", "Bash", R"({"command":"cat .env"})", "ask", "Touching credentials" },
        { "auto-outward", "Write", R"({"file_path":"../x"})", "ask", "Writing outside" },
        { "auto-outward", "MultiEdit", R"({"paths":["a","/w/t2/b"]})", "ask", "Writing outside" },

        { "ask", "Read", R"({"file_path":"a.c"})", "allow", "Reading files" },
        { "ask", "Read", R"({"file_path":"/x/a.c"})", "ask", "Ask for everything" },
        { "ask", "Glob", "{}", "ask", "Ask for everything" },
        { "ask", "WebFetch", "{}", "ask", "Network access" },
        { "auto-accept-edits", "Edit", R"({"filepath":"/w/t/a.c"})", "allow", "Edit contained" },
        { "auto-accept-edits", "Bash", R"({"command":"npm test"})", "ask", "Only edits" },
        { "auto", "Read", R"({"file_path":"/x/a.c"})", "allow", "Read-only." },
        { "auto", "Bash", R"({"command":" CI=1 npm test"})", "allow", "Common build" },
        { "auto", "Bash", R"({"command":"rm -rf build"})", "ask", "Unrecognised command" },
        { "auto", "Bash", R"({"command":"GIT PUSH"})", "ask", "Unrecognised command" },
        { "auto", "Bash", R"({"command":"curl example.org"})", "ask", "Network/web" },
        { "auto", "mcp__zelvik__video_transcribe", "{}", "allow", "Video Studio" },
        { "auto", "Deploy", R"({"path":7,"paths":"x","content":1})", "ask", "Outward-facing" },
        { " AUTO-OUTWARD ", "Bash", R"({"command":"curl example.org"})", "allow", "Outward action" },
        { "read-only", "Bash", R"({"command":"npm test"})", "allow", "Common build" },
    };
    for (auto const& [posture, tool, input, verdict, reason] : cases) {
        SCOPED_TRACE(fmt::format("{} {} {}", posture, tool, input));
        auto const result = decide(posture, tool, input);
        EXPECT_EQ(result.Verdict, verdict);
        EXPECT_THAT(result.Reason, HasSubstr(reason));
    }
}

TEST(PermissionSignals, ClassifyPaths)
{
    struct {
        char const* path;
        char const* worktree;
        char const* scope;
    } const cases[] = {
        { "/w/t", "/w/t/", "inside-worktree" },
        { "/w/t2/x", "/w/t", "outside-worktree" },
        { "a/../../x", "/w/t", "outside-worktree" },
        { "../../../../w/t/x", "/w/t", "inside-worktree" },
        { "x", "", "outside-worktree" },
        { "/etc/x", "/", "inside-worktree" },
        { R"(C:\Users\me\wt\src\a.go)", "c:/users/me/wt", "inside-worktree" },
        { R"(src\a.go)", "/w/t", "inside-worktree" },
        { "/w/t/id_rsa.pub", "/w/t", "secrets" },
    };
    for (auto const& [path, worktree, scope] : cases)
        EXPECT_EQ(classifyPath(path, worktree), scope) << path << " in " << worktree;
}

TEST(PermissionSignals, SignaturesNameTheProgramAndTheScope)
{
    auto const signature = [](char const* tool, char const* input) {
        return sessionSignature(deriveSignals(tool, json::decode<json::Object>(input).value(), "/w/t"));
    };
    EXPECT_EQ(signature("Bash", R"({"command":"CI=1 npm test"})"), "Bash:npm:inside-worktree");
    EXPECT_EQ(signature("Bash", R"({"command":"git log HEAD~1"})"), "Bash:git:outside-worktree");
    EXPECT_EQ(signature("Bash", R"({"command":"./a=b run"})"), "Bash:./a=b:inside-worktree");
    EXPECT_EQ(signature("Bash", R"({"command":"A=1 B=2"})"), "Bash::inside-worktree");
    EXPECT_EQ(signature("Read", R"({"file_path":"/x"})"), "Read:outside-worktree");
}

TEST(PermissionRules, TheCloudsRulesReplaceThePosturesButNotTheFloor)
{
    auto const rules = rulesetInForce(R"({
        "safetyFloor": [{"tools": ["Bash"], "command": "git push", "verdict": "allow"},
                        {"tools": ["Write"], "sizeOver": 3, "verdict": " ASK ", "reason": "Large"}],
        "postures": {"Auto": [{"verdict": "allow", "reason": "All"}]}})");
    auto const evaluate = [&](char const* posture, char const* tool, json::Object const& input) {
        return rules.evaluate(posture, deriveSignals(tool, input, "/w/t")).Reason;
    };
    EXPECT_THAT(evaluate("auto", "Bash", { { "command", "git push" } }), HasSubstr("never pushes"));
    EXPECT_EQ(evaluate("auto", "Write", { { "path", "a" }, { "content", "1234" } }), "Large");
    EXPECT_EQ(evaluate("auto", "Write", { { "path", "a" }, { "content", "123" } }), "All");
    EXPECT_EQ(evaluate("ask", "Read", { { "path", "a" } }), "No matching rule; asking to be safe.");
}

TEST(PermissionRules, InvalidRulesAreNeverInForce)
{
    struct {
        char const* text;
        char const* error;
    } const cases[] = {
        { "[]", "ruleset JSON: " },
        { R"({"safetyFloor":[{"verdict":"maybe"}]})", R"(safetyFloor: rule 0: invalid verdict "maybe")" },
        { R"({"postures":{"auto":[{"verdict":"ask"},{"verdict":"ask","command":"("}]}})",
            R"(posture "auto": rule 1: bad command regex: )" },
        { R"({"postures":{"auto":[],"Auto":[]}})", R"(ruleset defines posture "auto" twice)" },
        { R"({"postures":{"yolo":[]}})", R"(ruleset names unsupported posture "yolo")" },
        { R"({"safetyFloor":[]})", "ruleset has no postures" },
    };
    for (auto const& [text, error] : cases) {
        EXPECT_THAT(parseRuleset(text).error().text(), HasSubstr(error));
        EXPECT_EQ(rulesetInForce(text).Postures.size(), 4u);
    }
}

} // namespace
} // namespace zelvik::permission
