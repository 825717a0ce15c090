/*
 * Checks how an execution is copied into a chat request and which conversations get a session key.
 * The execution cases are JSON texts decoded into a request with old values, then compared as one
 * line of fields or as an error text. The session cases fix the exact bytes of a key and the
 * identifiers that must not have one.
 */
#include "agentchat/chat_request.h"

#include "testing/error_text.h"

#include <gtest/gtest.h>

namespace zelvik::agentchat {
namespace {

TEST(ChatExecution, IsCopiedIntoTheRequest)
{
    struct {
        char const* execution;
        // The result lists seven fields with a space between them, so empty ones show as extra
        // spaces. Here the three spaces after "high" surround the two empty OpenRouter fields.
        char const* result; // or the error
    } const cases[] = {
        { R"({"Agent":{"AdapterID":"codex-cli","ModelID":" m ","ReasoningEffort":"high","Credential":{"SchemaVersion":1,)"
          R"("AdapterID":"codex-cli","Format":"codex.auth-json.v1","SealedPayload":" s "}}})",
            "codex m high   codex_auth_json s" },
        { R"({"Agent":{"AdapterID":"claude-code","BackendID":"openrouter","ModelID":"m","Credential":{"SchemaVersion":1,)"
          R"("AdapterID":"claude-code","Format":"openrouter.api-key.v1","SealedPayload":"s"}}})",
            "claude m  m s  " },
        { R"({"Agent":{"AdapterID":"opencode","BackendID":"ambient"}})", "chat execution adapter is not supported" },
        { R"({"Agent":{"AdapterID":"codex-cli"},"Planner":{"AdapterID":"codex-cli"}})",
            "chat execution does not accept a planner target" },
    };
    for (auto const& [execution, result] : cases) {
        auto request = json::decode<runs::codeAgentChatRequest>(
            fmt::format(R"({{"cli":"claude","model":"old","execution":{}}})", execution))
                           .value();
        // The cases leave out the protocol version, so it is set here for all of them before the
        // execution is validated.
        request.Execution->ProtocolVersion = 2;
        auto const applied = applyChatExecution(request);
        EXPECT_EQ(applied ? fmt::format("{} {} {} {} {} {} {}", request.Cli, request.Model, request.ReasoningEffort,
                      request.OpenRouterModel, request.OpenRouterSealedKey, request.SubscriptionCredentialType,
                      request.SubscriptionSealedCredential)
                          : applied.error().text(),
            result);
        // The endpoint and the key must be set together or not at all.
        EXPECT_EQ(request.OpenRouterBaseURL.empty(), request.OpenRouterSealedKey.empty());
        // The old model must survive exactly when the execution is refused, which shows that a
        // failure has not overwritten it.
        EXPECT_EQ(request.Model == "old", !applied);
    }
}

TEST(ChatSession, HasAKeyOnlyInACloudConversation)
{
    runs::codeAgentChatRequest request { .Cli = "codex", .Model = "m", .ReasoningEffort = "high", .Feature = "site" };
    // The length is explicit because the key has zero bytes inside: 2 + 4 + 5 + 1 + 4 characters
    // and four separators make 20.
    EXPECT_EQ(cliChatSessionKey("42", request), std::string_view("42\0site\0codex\0m\0high", 20));
    // Signs, fractions, hexadecimal, zero and text are refused. The last number is 2 to the power
    // of 64, one more than 64 bits can hold.
    for (auto const* id : { "", "0", "-5", "+5", "4.2", "0x1f", "document-4", "18446744073709551616" })
        EXPECT_EQ(cliChatSessionKey(id, request), "") << id;
    request.toolsDisabled = true;
    EXPECT_EQ(cliChatSessionKey("42", request), "");
}

} // namespace
} // namespace zelvik::agentchat
