#include "lib/bridgeprotocol/capabilities.h"
#include "lib/bridgeprotocol/execution.h"

#include <gtest/gtest.h>

namespace zelvik::bridgeprotocol {
namespace {

TEST(Capabilities, ProfileDefaultsToDesktop)
{
    EXPECT_EQ(NormalizeRuntime(" Hosted "), "hosted");
    for (auto const* other : { "", "desktop", "cloud", "hosted2" })
        EXPECT_EQ(NormalizeRuntime(other), "desktop") << other;
}

TEST(Capabilities, EncodesTheHostedDocument)
{
    EXPECT_EQ(json::encode(Capabilities("hosted")),
        R"({"runtime":"hosted","protocol":{"name":"zelvik.bridge","minimum":1,"maximum":2},"operations":[)"
        R"({"id":"bridge.info","versions":[1,2]},{"id":"code-agent.run","versions":[1,2]},)"
        R"({"id":"code-agent.chat","versions":[1,2]},{"id":"code-agent.interview","versions":[1,2]},)"
        R"({"id":"code-agent.build","versions":[1,2]},{"id":"code-agent.runs","versions":[1,2]}],"adapters":[)"
        R"({"id":"claude-code","credential_formats":["claude.credentials-json.v1"],"model_selection":true,)"
        R"("reasoning_effort":false},)"
        R"({"id":"codex-cli","credential_formats":["codex.auth-json.v1"],"model_selection":true,)"
        R"("reasoning_effort":true},)"
        R"({"id":"opencode","credential_formats":["opencode.api-key.v1","openrouter.api-key.v1"],)"
        R"("model_selection":true,"reasoning_effort":true},)"
        R"({"id":"cursor-agent","credential_formats":[],"model_selection":true,"reasoning_effort":true},)"
        R"({"id":"local-llama","credential_formats":[],"model_selection":true,"reasoning_effort":false},)"
        R"({"id":"cloud-ai","credential_formats":[],"model_selection":true,"reasoning_effort":true}]})");
}

TEST(Capabilities, DesktopHasAdditionalOperations)
{
    auto const desktop = Capabilities("desktop");
    auto const hosted = Capabilities("hosted");
    ASSERT_EQ(desktop.Operations.size(), 15u);
    EXPECT_EQ(desktop.Operations[5].ID, hosted.Operations[5].ID) << "the common operations come first";
    EXPECT_EQ(desktop.Operations[6].ID, "assistant.complete");
    EXPECT_EQ(desktop.Operations[14].ID, "video-studio.session");
    EXPECT_EQ(desktop.Adapters.size(), hosted.Adapters.size());
}

SealedCredentialEnvelope credential(std::string adapter, std::string format)
{
    return { .SchemaVersion = 1, .AdapterID = adapter, .Format = format, .SealedPayload = "c2VhbGVk" };
}

std::string errorText(Result<> const& result)
{
    return result ? "" : result.error().text();
}

TEST(Execution, ValidatesTargets)
{
    struct Case {
        ExecutionTarget target;
        std::string_view errorText;
    };
    auto const envelope = [](std::string adapter, std::string format, auto change) {
        auto result = credential(adapter, format);
        change(result);
        return result;
    };
    std::map<std::string, std::string> seventeen;
    for (int i = 0; i < 17; ++i)
        seventeen[std::to_string(i)] = "";

    Case const cases[] = {
        // Speed and controls
        { { .ServiceTier = "fast", .AdapterID = "codex-cli" }, "" },
        { { .ServiceTier = "slow", .AdapterID = "codex-cli" }, "speed selection is not supported by this adapter" },
        { { .ServiceTier = "fast", .AdapterID = "claude-code" }, "speed selection is not supported by this adapter" },
        { { .ServiceTier = "fast", .AdapterID = " codex-cli" }, "speed selection is not supported by this adapter" },
        { { .Controls = seventeen, .AdapterID = "codex-cli" }, "too many model controls" },
        { { .Controls = { { "temperature", std::string(97, '1') } }, .AdapterID = "codex-cli" },
            "model control value is too large" },
        { { .Controls = { { "reasoningEffort", std::string(96, 'x') } },
              .AdapterID = "codex-cli",
              .ReasoningEffort = std::string(96, 'x') },
            "" },
        { { .Controls = { { "temperature", "1" } }, .AdapterID = "codex-cli" },
            "model control is not supported by this adapter" },
        { { .ServiceTier = "fast", .Controls = { { "serviceTier", "slow" } }, .AdapterID = "codex-cli" },
            "speed control does not match its validated selection" },
        { { .Controls = { { "reasoningEffort", "high" } }, .AdapterID = "codex-cli", .ReasoningEffort = "low" },
            "reasoning control does not match its validated selection" },

        // Adapter and backend
        { { .AdapterID = " cursor-agent ", .BackendID = " ambient " }, "" },
        { { .AdapterID = "gemini" }, "adapter is not supported" },
        { {}, "adapter is not supported" },
        { { .AdapterID = "opencode" }, "backend is not supported by adapter" },
        { { .AdapterID = "opencode", .BackendID = "local" }, "" },
        { { .AdapterID = "claude-code", .BackendID = "opencode-go" }, "backend is not supported by adapter" },
        { { .AdapterID = "cursor-agent", .BackendID = "openrouter" }, "backend is not supported by adapter" },

        // Endpoint
        { { .AdapterID = "codex-cli", .BackendID = "openrouter", .Endpoint = " https://openrouter.ai/api/v1// " }, "" },
        { { .AdapterID = "codex-cli", .BackendID = "openrouter", .Endpoint = "https://openrouter.ai/api/" }, "" },
        { { .AdapterID = "codex-cli", .BackendID = "openrouter", .Endpoint = "http://openrouter.ai/api" },
            "endpoint is not allowed for backend" },
        { { .AdapterID = "opencode", .BackendID = "opencode-go", .Endpoint = "https://opencode.ai/zen/go/v1" }, "" },
        { { .AdapterID = "opencode", .BackendID = "opencode-go", .Endpoint = "https://openrouter.ai/api" },
            "endpoint is not allowed for backend" },
        { { .AdapterID = "codex-cli", .BackendID = "ambient", .Endpoint = "https://openrouter.ai/api" },
            "endpoint is not accepted by backend" },
        { { .AdapterID = "codex-cli", .Endpoint = "x" }, "endpoint is not accepted by backend" },

        // Credential
        { { .AdapterID = " codex-cli", .Credential = credential("codex-cli ", "codex.auth-json.v1") }, "" },
        { { .AdapterID = "codex-cli",
              .Credential = envelope("codex-cli", "codex.auth-json.v1", [](auto& wrong) { wrong.SchemaVersion = 2; }) },
            "credential schema version is not supported" },
        { { .AdapterID = "codex-cli", .Credential = credential("claude-code", "codex.auth-json.v1") },
            "credential adapter does not match execution adapter" },
        { { .AdapterID = "codex-cli",
              .Credential
              = envelope("codex-cli", "codex.auth-json.v1", [](auto& wrong) { wrong.SealedPayload = " \n"; }) },
            "sealed credential payload is required" },
        { { .AdapterID = "codex-cli", .Credential = credential("codex-cli", "codex.auth-json.v1 ") },
            "credential format is not supported by adapter" },
        { { .AdapterID = "codex-cli",
              .BackendID = "openrouter",
              .Credential = credential("codex-cli", "codex.auth-json.v1") },
            "credential format is not supported by adapter" },
        { { .AdapterID = "claude-code",
              .BackendID = "openrouter",
              .Credential = credential("claude-code", "openrouter.api-key.v1") },
            "" },
        { { .AdapterID = "opencode",
              .BackendID = "opencode-go",
              .Credential = credential("opencode", "openrouter.api-key.v1") },
            "credential format is not supported by backend" },
        { { .AdapterID = "opencode",
              .BackendID = "ambient",
              .Credential = credential("opencode", "opencode.api-key.v1") },
            "credential is not accepted by backend" },
        { { .AdapterID = "cloud-ai", .Credential = credential("cloud-ai", "codex.auth-json.v1") },
            "credential is not accepted by adapter" },
    };
    for (auto const& [target, expected] : cases)
        EXPECT_EQ(errorText(ValidateTarget(target)), expected) << json::encode(target);
}

TEST(Execution, PlannersShareTheAgentsCredential)
{
    auto const key = credential("codex-cli", "openrouter.api-key.v1");
    auto otherKey = key;
    otherKey.SealedPayload = "b3RoZXI=";
    ExecutionTarget const agent { .AdapterID = "codex-cli", .BackendID = "openrouter", .Credential = key };
    ExecutionTarget const bare { .AdapterID = "codex-cli", .BackendID = "openrouter" };
    ExecutionTarget const keyless { .AdapterID = "codex-cli" };
    ExecutionTarget const claude { .AdapterID = "claude-code", .BackendID = "openrouter" };
    ExecutionTarget const otherwise { .AdapterID = "codex-cli", .BackendID = "openrouter", .Credential = otherKey };
    ExecutionTarget const spaced { .AdapterID = "codex-cli", .BackendID = " openrouter" };

    struct Case {
        BuildExecution execution;
        std::string_view errorText;
    };
    Case const cases[] = {
        { { 1, { .AdapterID = "gemini" }, {} }, "unsupported bridge protocol version" },
        { { 2, { .AdapterID = "gemini" }, {} }, "agent execution target: adapter is not supported" },
        { { 2, bare, {} }, "agent execution target requires a credential" },
        { { 2, agent, {} }, "" },
        { { 2, agent, { .AdapterID = "gemini" } }, "planner execution target: adapter is not supported" },
        { { 2, agent, bare }, "" },
        { { 2, agent, agent }, "" },
        { { 2, agent, keyless }, "" },
        { { 2, keyless, bare }, "planner execution target requires a credential" },
        { { 2, agent, claude }, "planner execution target requires a credential" },
        { { 2, agent, spaced }, "planner execution target requires a credential" },
        { { 2, agent, otherwise }, "independent planner credentials are not supported" },
        { { 2, keyless, agent }, "independent planner credentials are not supported" },
    };
    for (auto const& [execution, expected] : cases)
        EXPECT_EQ(errorText(ValidateExecution(execution)), expected) << json::encode(execution);
}

TEST(Execution, UsesTheProtocolsJsonKeys)
{
    std::string const sent
        = R"({"ProtocolVersion":2,"Agent":{"ServiceTier":"fast","Controls":{"serviceTier":"fast"},)"
          R"("AdapterID":"codex-cli","BackendID":"openrouter","ModelID":"m","ReasoningEffort":"low",)"
          R"("Credential":{"SchemaVersion":1,"AdapterID":"codex-cli","Format":"openrouter.api-key.v1",)"
          R"("SealedPayload":"c2VhbGVk"}},"Planner":{"AdapterID":""}})";
    auto const execution = json::decode<BuildExecution>(sent);
    ASSERT_TRUE(execution) << execution.error().text();
    EXPECT_EQ(errorText(ValidateExecution(*execution)), "");
    EXPECT_EQ(json::encode(*execution), sent)
        << "the planner is always written, optional fields only when they are set";
}

TEST(Execution, NamesAreLookedUp)
{
    EXPECT_EQ(AdapterCLI(" codex-cli "), "codex");
    EXPECT_EQ(AdapterCLI("local-llama"), "local");
    EXPECT_EQ(AdapterCLI("gemini"), "");
    EXPECT_EQ(CredentialLegacyType("opencode.api-key.v1"), "opencode_go_key");
    EXPECT_EQ(CredentialLegacyType("openrouter.api-key.v1"), "");
    EXPECT_EQ(CanonicalEndpoint("openrouter"), "https://openrouter.ai/api/v1");
    EXPECT_EQ(CanonicalEndpoint("opencode-go"), "https://opencode.ai/zen/go/v1");
    EXPECT_EQ(CanonicalEndpoint("ambient"), "");
}

} // namespace
} // namespace zelvik::bridgeprotocol
