/*
 * Resolves the profile of a lifecycle role over one of two routes. A delegation with a URL or a
 * token sends the request to that URL with the token; otherwise the signed-in account asks the
 * cloud. Both routes compare the answer's role and conversation with the request before the
 * profile is returned. lifecycleProfileResource then names the resource that such a profile
 * belongs to.
 */
#include "completions/role_profile.h"

#include "base/text.h"
#include "cloud/cloud_client.h"
#include "providers/lifecycle_cloud.h"

namespace zelvik::completions {

using airuntimeprotocol::lifecycleProfileDelegation;
using runs::lifecycleResolvedProfile;

namespace {

constexpr Duration delegatedTimeout = std::chrono::seconds(30);
// 1 MiB, or 1048576 bytes.
constexpr std::size_t delegatedLimit = 1 << 20;

// The profile's role and conversation must be those that were asked for.
bool hasTarget(lifecycleResolvedProfile const& profile, std::string_view role, std::uint64_t conversationID)
{
    return text::equalsIgnoringCase(text::trim(profile.Role), role) && profile.ConversationID == conversationID;
}

Result<lifecycleResolvedProfile> resolveDelegated(Context const& context, std::string const& role,
    std::uint64_t conversationID, lifecycleProfileDelegation const& delegation)
{
    // Unlike the route of the signed-in user, a delegated task needs a conversation.
    if (!delegation.complete() || conversationID == 0)
        return fail("lifecycle profile delegation is incomplete");
    // The body names only the role; the conversation is compared with the answer below. An answer
    // beyond the limit is cut instead of refused, so it usually shows up as a decoding error.
    http::ClientRequest request { .method = "POST",
        .url = delegation.URL,
        .body = json::encode(json::Object { { "Role", role } }),
        .timeout = delegatedTimeout,
        .bodyLimit = delegatedLimit,
        .truncateAtLimit = true };
    request.headers.set("Content-Type", "application/json");
    request.headers.set("X-Code-Agent-Lifecycle-Profile-Token", delegation.Token);
    request.headers.set("X-Code-Agent-Tenant", providers::lifecycleDelegationTenant(delegation));

    auto const response = TRY(within("resolve delegated lifecycle profile", http::send(context, request)));
    // Other codes of success, such as 201, are errors too.
    if (response.status != 200)
        return fail("resolve delegated lifecycle profile HTTP {}", response.status);
    auto profile
        = TRY(within("decode delegated lifecycle profile", json::decode<lifecycleResolvedProfile>(response.body)));
    if (!hasTarget(profile, role, conversationID))
        return fail("delegated lifecycle profile target does not match its request");
    return profile;
}

} // namespace

Result<lifecycleResolvedProfile> resolveLifecycleProfileForTask(Context const& context, Config const& config,
    std::string_view askedRole, std::uint64_t conversationID, lifecycleProfileDelegation const& delegation)
{
    auto const role = text::toLower(text::trim(askedRole));
    // One of the two is enough to choose this route. A delegation with a missing part then fails
    // and doesn't fall back to the signed-in user.
    if (!text::isBlank(delegation.URL) || !text::isBlank(delegation.Token))
        return resolveDelegated(context, role, conversationID, delegation);

    cloud::CloudAccount const account(config);
    if (account.user == 0 || role.empty())
        return fail("lifecycle profile target is incomplete");
    // Without a conversation the target is a user with id 0: the request names no user, and the
    // account that sends it decides.
    json::Object target { { "Role", role }, { "TargetType", conversationID ? "conversation" : "user" },
        { "TargetID", conversationID } };
    auto const answer = TRY(within("resolve lifecycle profile",
        cloud::cloudPost(context, account, "/ai-agent-profile/resolve", json::encode(target))));
    auto profile = TRY(within("decode lifecycle profile", json::decode<lifecycleResolvedProfile>(answer)));
    // The owner is compared as well, because the target's id alone doesn't tell whose profile came
    // back.
    if (!hasTarget(profile, role, conversationID) || profile.TaskOwnerUserID != account.user)
        return fail("resolved lifecycle profile target does not match its request");
    // Checked after the target, so a profile for another task is reported as a mismatch even if it
    // is also incomplete.
    if (text::isBlank(profile.PermissionPosture) || text::isBlank(profile.WorkspaceAccess))
        return fail("resolved lifecycle profile is incomplete");
    return profile;
}

ProfileResource lifecycleProfileResource(lifecycleResolvedProfile const& profile)
{
    // From the narrowest to the widest: a conversation wins over its project, and the user is what
    // remains when both ids are 0.
    if (profile.ConversationID != 0)
        return { "conversation", std::to_string(profile.ConversationID) };
    if (profile.AIProjectID != 0)
        return { "project", std::to_string(profile.AIProjectID) };
    return { "user", std::to_string(profile.TaskOwnerUserID) };
}

} // namespace zelvik::completions
