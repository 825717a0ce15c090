/*
 * Tests both routes to a profile against a scripted cloud, looking at the requests that are sent
 * as well as at the errors. The first test uses the signed-in account, the second a delegation's
 * URL and token. The last needs no cloud and checks which id of a profile names its resource.
 */
#include "completions/role_profile.h"

#include "completions/test_completions.h"

namespace zelvik::completions {
namespace {

using testing::errorText;
using ::testing::IsEmpty;

struct RoleProfile : testing::TestCompletions {
    Result<runs::lifecycleResolvedProfile> resolve(std::string_view role, std::uint64_t conversationID,
        airuntimeprotocol::lifecycleProfileDelegation const& delegation = {})
    {
        // Takes a fresh snapshot on each call, so a change to the configuration within a test
        // affects the next call.
        return resolveLifecycleProfileForTask(
            Context::background(), config.snapshot(), role, conversationID, delegation);
    }
};

TEST_F(RoleProfile, IsResolvedForTheSignedInUser)
{
    // The answer's role is in capitals and the asked one has spaces around it, yet the two match.
    setProfile("plan", { { "Role", "PLAN" } });
    EXPECT_EQ(errorText(resolve(" Plan ", 7)), "");
    EXPECT_EQ(resolve("judge", 0).value().TaskOwnerUserID, 1);
    auto const requests = cloud.requests("/ai-agent-profile/resolve");
    // The role is sent trimmed and in lower case. The members are encoded in alphabetical order,
    // not in the order in which the code lists them.
    EXPECT_EQ(requests.at(0).body, R"({"Role":"plan","TargetID":7,"TargetType":"conversation"})");
    EXPECT_EQ(requests.at(1).body, R"({"Role":"judge","TargetID":0,"TargetType":"user"})");

    struct Case {
        json::Object members;
        char const* error;
    };
    constexpr auto mismatch = "resolved lifecycle profile target does not match its request";
    // Each case changes one member of a profile that would match otherwise. A blank text counts as
    // missing, just like an empty one.
    Case const cases[] = {
        { { { "Role", "judge" } }, mismatch },
        { { { "ConversationID", 8 } }, mismatch },
        { { { "TaskOwnerUserID", 2 } }, mismatch },
        { { { "WorkspaceAccess", " " } }, "resolved lifecycle profile is incomplete" },
        { { { "Skills", 1 } }, R"(decode lifecycle profile: "Skills": expected a list)" },
    };
    for (auto const& [members, error] : cases) {
        setProfile("plan", members);
        EXPECT_EQ(errorText(resolve("plan", 7)), error);
    }

    cloud.script("/ai-agent-profile/resolve", { .status = 503, .body = "busy" });
    EXPECT_EQ(errorText(resolve("plan", 7)), "resolve lifecycle profile: HTTP 503: busy");
    // Without a user the call fails before it asks, so this error replaces the scripted one.
    ASSERT_TRUE(config.change([](Config& values) { values.user_id = 0; }));
    EXPECT_EQ(errorText(resolve("plan", 7)), "lifecycle profile target is incomplete");
}

TEST_F(RoleProfile, IsResolvedWithTheTokenOfADelegatedTask)
{
    auto const url = cloud.base() + "/task/lifecycle-profile";
    constexpr auto incomplete = "lifecycle profile delegation is incomplete";
    // First the token is missing, then the conversation. Neither call may send a request, nor fall
    // back to the signed-in user, whose route would work here.
    EXPECT_EQ(errorText(resolve("plan", 7, { .URL = url })), incomplete);
    EXPECT_EQ(errorText(resolve("plan", 0, { url, "task-token" })), incomplete);
    EXPECT_THAT(cloud.requests(), IsEmpty());

    struct Case {
        int status;
        std::string body;
        char const* error;
    };
    // The role in the last case is 2 MiB long. The body is cut at 1 MiB, in the middle of that
    // text, so the decoder meets the end of its input.
    Case const cases[] = {
        { 200, R"({"Role":"Plan","ConversationID":7,"TaskOwnerUserID":4})", "" },
        { 200, R"({"Role":"plan","ConversationID":8})",
            "delegated lifecycle profile target does not match its request" },
        { 201, "{}", "resolve delegated lifecycle profile HTTP 201" },
        { 200, R"({"Role":")" + std::string(2 << 20, 'x') + R"("})",
            "decode delegated lifecycle profile: unexpected end of JSON input" },
    };
    for (auto const& [status, body, error] : cases) {
        cloud.script("/task/lifecycle-profile", { .status = status, .body = body });
        // The spaces around the role and the tenant are there on purpose: the request checked
        // below has neither.
        EXPECT_EQ(errorText(resolve(" PLAN", 7, { url, "task-token", " t1 " })), error);
    }
    auto const request = cloud.requests().at(0);
    EXPECT_EQ(request.body, R"({"Role":"plan"})");
    EXPECT_EQ(request.headers.get("X-Code-Agent-Lifecycle-Profile-Token"), "task-token");
    EXPECT_EQ(request.headers.get("X-Code-Agent-Tenant"), "t1");
    // The delegated request carries the task's token and not the user's login.
    EXPECT_FALSE(request.headers.has("Authorization"));
}

TEST(ProfileResource, IsTheClosestToTheTask)
{
    auto const resource = [](runs::lifecycleResolvedProfile const& profile) {
        auto const [type, ref] = lifecycleProfileResource(profile);
        return type + " " + ref;
    };
    // Each line drops the closest id of the one before, so the next wider resource takes over.
    EXPECT_EQ(resource({ .TaskOwnerUserID = 1, .AIProjectID = 2, .ConversationID = 3 }), "conversation 3");
    EXPECT_EQ(resource({ .TaskOwnerUserID = 1, .AIProjectID = 2 }), "project 2");
    EXPECT_EQ(resource({ .TaskOwnerUserID = 1 }), "user 1");
}

} // namespace
} // namespace zelvik::completions
