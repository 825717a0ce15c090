#include "services/airuntime/adapters/codex/interactions.h"

#include "testing/error_text.h"

#include <gtest/gtest.h>

namespace zelvik::airuntime::codex {
namespace {

using airuntimeprotocol::ApprovalResolution;

ServerRequest request(std::string_view params)
{
    return json::decode<ServerRequest>(params).value();
}

TEST(CodexInteractions, AnApprovalIsAnsweredInTheFormOfItsRequest)
{
    std::optional<json::Raw> const none;
    std::optional<json::Raw> const network { { R"({"network":{"enabled":true}})" } };
    struct Case {
        std::optional<json::Raw> permissions;
        ApprovalResolution resolution;
        char const* response;
    };
    for (auto const& [permissions, resolution, response] : {
             Case { none, { "1", "allow", "session" }, R"({"decision":"acceptForSession"})" },
             Case { none, { "1", "accept", "once" }, R"({"decision":"accept"})" },
             Case { none, { "1", "cancel" }, R"({"decision":"cancel"})" },
             Case { none, { "1", "deny", "session" }, R"({"decision":"decline"})" },
             Case { network, { "1", "allow", "session" },
                 R"({"permissions":{"network":{"enabled":true}},"scope":"session"})" },
             Case { network, { "1", "allow" }, R"({"permissions":{"network":{"enabled":true}},"scope":"turn"})" },
             Case { network, { "1", "deny", "session" }, R"({"permissions":{},"scope":"turn"})" },
             Case { { { "{}" } }, { "1", "allow", "session" }, R"({"permissions":{},"scope":"turn"})" },
         })
        EXPECT_EQ(json::encode(approvalResponse({ { "7" }, {}, permissions }, resolution).value()), response);
    EXPECT_EQ(testing::errorText(approvalResponse({ { "7" }, {}, { { "[]" } } }, { "1", "allow" })),
        "Codex returned an invalid permission request");
}

TEST(CodexInteractions, TakesTheMostSpecificRequestID)
{
    struct Case {
        char const* params;
        char const* rpcID;
        char const* id;
    };
    for (auto const& [params, rpcID, id] : {
             Case { R"({"itemId":"i","callId":"c","approvalId":" a ","requestId":"r"})", "7", "r" },
             Case { R"({"itemId":"i","callId":"c","approvalId":" a ","requestId":" "})", "7", "a" },
             Case { R"({"itemId":"i","callId":"c","approvalId":null})", "7", "c" },
             Case { R"({"itemId":"i"})", "0", "0" },
             Case { R"({"itemId":"i"})", R"("x7")", "x7" },
         })
        EXPECT_EQ(requestIDOf(request(params), { rpcID }), id);
}

TEST(CodexInteractions, KnowsWhetherAnApprovalCanHoldForTheSession)
{
    for (auto const& [decisions, supported] : std::initializer_list<std::pair<char const*, bool>> {
             { "null", true },
             { "[]", true },
             { R"(["decline","cancel"])", false },
             { R"(["accept",{"acceptWithExecpolicyAmendment":{}},"cancel"])", false },
             { R"([{"x":1},"Accept_For-Session"])", true },
         }) {
        auto const params = fmt::format(R"({{"availableDecisions":{}}})", decisions);
        EXPECT_EQ(approvalSupportsSession(request(params)), supported) << decisions;
    }
}

TEST(CodexInteractions, AsksTheFirstQuestionOnly)
{
    auto const event = questionEvent("7", request(R"({"questions":[{"id":"colour","question":" ","header":"Colour?",
        "options":[{"label":"Red"},{"label":"see /home/ann"}]},{"id":"size","question":"Size?"}]})"));
    EXPECT_EQ(json::encode(event),
        R"({"requestId":"colour","prompt":"Colour?","options":[{"id":"0","label":"Red"},{"id":"1","label":"see local path"}]})");
    EXPECT_EQ(json::encode(questionEvent("7", {})), R"({"requestId":"7","prompt":"Codex needs more information."})");
    EXPECT_EQ(json::encode(questionResponse({ "colour", "Red" })), R"({"answers":{"colour":{"answers":["Red"]}}})");
}

} // namespace
} // namespace zelvik::airuntime::codex
