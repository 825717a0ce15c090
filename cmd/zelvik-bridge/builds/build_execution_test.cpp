#include "builds/build_execution.h"

#include <gtest/gtest.h>

namespace zelvik::builds {
namespace {

using runs::codeAgentBuildRequest;

// "<address> <model> <key>"
std::string outline(std::optional<runs::SealedBackend> const& backend)
{
    return backend ? fmt::format("{} {} {}", backend->BaseURL, backend->Model, backend->Sealed) : "none";
}

TEST(BuildExecution, OnlySomeBackendsNeedAKey)
{
    codeAgentBuildRequest const flat {
        .OpenRouterBaseURL = " https://models ", .OpenRouterModel = "m", .OpenRouterSealedKey = "k"
    };
    struct {
        char const* cli;
        char const* provider;
        char const* planner;
        char const* agentNeeds;
        char const* plannerNeeds;
    } const cases[] = {
        { "codex", "", "cloud", "none", "none" },
        { "claude", "openrouter", "opencode", "none", "https://models m k" },
        { "opencode", "", "local", "https://models m k", "none" },
        { "opencode", "opencode-go", "cloud", "https://models m k", "none" },
        { "opencode", "local", "local", "none", "none" },
        { "opencode", "subscription", "claude", "none", "none" },
    };
    for (auto const& [cli, provider, planner, agentNeeds, plannerNeeds] : cases) {
        auto request = flat;
        std::tie(request.Cli, request.EngineProvider, request.Planner) = std::tie(cli, provider, planner);
        auto const needed = backendRequirementsForBuild(request);
        EXPECT_EQ(outline(needed.agent), agentNeeds) << cli << " " << provider;
        EXPECT_EQ(outline(needed.planner), plannerNeeds) << planner;
    }
}

TEST(BuildExecution, AnExecutionReplacesTheFlatFields)
{
    auto request = json::decode<codeAgentBuildRequest>(R"({"Cli":"claude","Planner":"local","Execution":{
        "ProtocolVersion":2,
        "Agent":{"AdapterID":"opencode","BackendID":"openrouter","ModelID":" big ","ReasoningEffort":"high",
            "Credential":{"SchemaVersion":1,"AdapterID":"opencode","Format":"openrouter.api-key.v1","SealedPayload":"k"}},
        "Planner":{"AdapterID":"opencode","BackendID":"openrouter","ModelID":"small"}}})")
                       .value();
    ASSERT_TRUE(applyExecution(request)) << applyExecution(request).error().text();
    EXPECT_EQ(request.Cli + " " + request.Model + " " + request.ReasoningEffort, "opencode big high");
    EXPECT_EQ(request.Planner + " " + request.PlannerModel, "opencode small");
    auto const needed = backendRequirementsForBuild(request);
    EXPECT_TRUE(needed.agent && needed.agent->BaseURL.ends_with("/api/v1"));
    EXPECT_TRUE(outline(needed.agent).ends_with("/api/v1 big k"));
    EXPECT_TRUE(outline(needed.planner).ends_with("/api/v1 small k")) << "the planner shares the agent's key";

    request.Execution->ProtocolVersion = 1;
    request.Cli = "codex";
    EXPECT_FALSE(applyExecution(request));
    EXPECT_EQ(request.Cli, "codex") << "a failure changes nothing";
}

} // namespace
} // namespace zelvik::builds
