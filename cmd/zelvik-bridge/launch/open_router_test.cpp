#include "launch/open_router.h"

#include <gmock/gmock.h>

namespace zelvik::launch {
namespace {

using ::testing::ElementsAre;

TEST(OpenRouter, ReplacesTheModelOfCodexBeforeTheTask)
{
    openRouterOverride const settings { "https://openrouter.test/api/v1", "m", "k" };
    auto const arguments
        = [&](std::vector<std::string> given) { return applyOpenRouterArgs("codex", given, settings); };
    auto const block = arguments({});
    ASSERT_EQ(block.size(), 12u);
    EXPECT_THAT(block, ::testing::Contains(R"(model_providers.openrouter.base_url="https://openrouter.test/api/v1")"));

    auto const expect = [&](std::vector<std::string> start, std::vector<std::string> const& end) {
        start.insert(start.end(), block.begin(), block.end());
        start.insert(start.end(), end.begin(), end.end());
        return start;
    };
    EXPECT_EQ(arguments({ "-c", "a=1", "exec", "--model", "own", "--json", "--", "--model", "task" }),
        expect({ "-c", "a=1", "exec", "--json" }, { "--", "--model", "task" }));
    EXPECT_EQ(arguments({ "resume", "id", "--model" }), expect({ "resume", "id" }, {}));
    EXPECT_THAT(applyOpenRouterArgs("claude", { "-p" }, settings), ElementsAre("-p"));
    EXPECT_THAT(applyOpenRouterArgs("codex", { "-p" }, { "u", "m", " " }), ElementsAre("-p"));
}

TEST(OpenRouter, GivesTheToolsTheirEnvironment)
{
    openRouterOverride const settings { "https://openrouter.test/api/v1", "m", "k" };
    EXPECT_THAT(openRouterCLIEnv("codex", settings), ElementsAre("OPENROUTER_API_KEY=k"));
    EXPECT_THAT(openRouterCLIEnv("claude", settings),
        ElementsAre("ANTHROPIC_BASE_URL=https://openrouter.test/api", "ANTHROPIC_AUTH_TOKEN=k",
            "ANTHROPIC_API_KEY=", "ANTHROPIC_MODEL=m"));
    EXPECT_THAT(openRouterCLIEnv("cursor", settings), ElementsAre());
    EXPECT_THAT(openRouterCLIEnv("claude", { " ", "m", "k" }), ElementsAre());
    for (auto const& [name, expected] : { std::pair(" Native ", "subscription"), { "OpenCode", "opencode-go" },
             { "local", "local" }, { "", "openrouter" }, { "gpt", "openrouter" } })
        EXPECT_EQ(normalizeEngineProvider(name), expected);
}

} // namespace
} // namespace zelvik::launch
