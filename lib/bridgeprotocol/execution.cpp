/*
 * Checks that a requested run names only supported combinations of adapter, backend, endpoint and
 * credential, and translates identifiers through small constant tables. ValidateExecution looks at
 * the protocol version first, then at the agent and the planner, and ends with the rules that tie
 * their credentials together. It leaves each target to ValidateTarget, which finds the row of
 * pairings for the adapter and backend and judges the credential by that row. TRY returns at the
 * first failure, so later steps can rely on earlier ones.
 */
#include "lib/bridgeprotocol/execution.h"

#include "base/text.h"
#include "lib/bridgeprotocol/service_hosts.h"

#include <algorithm>
#include <span>

namespace zelvik::bridgeprotocol {

namespace {

// Accepted for "openrouter" as well, although CanonicalEndpoint gives the longer form with "/v1".
constexpr std::string_view openRouterAPI = "https://" ZELVIK_OPENROUTER_HOST "/api";
constexpr std::string_view openRouterAPIv1 = "https://" ZELVIK_OPENROUTER_HOST "/api/v1";
constexpr std::string_view openCodeGoAPI = "https://" ZELVIK_OPENCODE_GO_HOST "/zen/go/v1";

constexpr std::string_view claudeCredentials = "claude.credentials-json.v1";
constexpr std::string_view codexAuth = "codex.auth-json.v1";
constexpr std::string_view openCodeKey = "opencode.api-key.v1";
constexpr std::string_view openRouterKey = "openrouter.api-key.v1";

// Every backend that an adapter can use, with the one credential format that goes with it.
struct Pairing {
    std::string_view adapter;
    std::string_view backend;
    std::string_view credentialFormat;
};
constexpr Pairing pairings[] = {
    { "claude-code", "", claudeCredentials },
    { "claude-code", "ambient", claudeCredentials },
    { "claude-code", "openrouter", openRouterKey },
    { "codex-cli", "", codexAuth },
    { "codex-cli", "ambient", codexAuth },
    { "codex-cli", "openrouter", openRouterKey },
    { "opencode", "local", "" },
    { "opencode", "ambient", "" },
    { "opencode", "openrouter", openRouterKey },
    { "opencode", "opencode-go", openCodeKey },
    { "cursor-agent", "", "" },
    { "cursor-agent", "ambient", "" },
    { "local-llama", "", "" },
    { "local-llama", "ambient", "" },
    { "cloud-ai", "", "" },
    { "cloud-ai", "ambient", "" },
};

using Name = std::pair<std::string_view, std::string_view>;

// Compares exactly and takes the first match. An unknown key gives an empty view; a found value
// refers to a constant, so it outlives the call.
std::string_view lookUp(std::span<Name const> names, std::string_view key)
{
    auto const found = std::ranges::find(names, key, &Name::first);
    return found == names.end() ? std::string_view() : found->second;
}

bool needsCredential(ExecutionTarget const& target)
{
    // The blank, "ambient" and "local" backends run without a credential, though some rows of
    // pairings let them carry one.
    auto const backend = text::trim(target.BackendID);
    return backend == "openrouter" || backend == "opencode-go";
}

// Controls duplicate the selected speed and reasoning effort for the agent, and must match them.
Result<> validateControls(ExecutionTarget const& target)
{
    if (target.Controls.size() > 16)
        return fail("too many model controls");
    for (auto const& [key, value] : target.Controls) {
        if (value.size() > 96)
            return fail("model control value is too large");
        if (key == "serviceTier") {
            if (value != target.ServiceTier)
                return fail("speed control does not match its validated selection");
        } else if (key == "reasoningEffort") {
            if (value != target.ReasoningEffort)
                return fail("reasoning control does not match its validated selection");
        } else {
            return fail("model control is not supported by this adapter");
        }
    }
    return {};
}

Result<> validateEndpoint(std::string_view endpoint, std::string_view backend)
{
    // A blank endpoint passes for every backend. A given one fails for "ambient" or "local",
    // because CanonicalEndpoint has no URL for them.
    if (endpoint.empty())
        return {};
    auto const canonical = CanonicalEndpoint(backend);
    if (canonical.empty())
        return fail("endpoint is not accepted by backend");
    if (endpoint != canonical && !(backend == "openrouter" && endpoint == openRouterAPI))
        return fail("endpoint is not allowed for backend");
    return {};
}

Result<> validateCredential(SealedCredentialEnvelope const& credential, Pairing const& pairing)
{
    if (credential.SchemaVersion != 1)
        return fail("credential schema version is not supported");
    if (text::trim(credential.AdapterID) != pairing.adapter)
        return fail("credential adapter does not match execution adapter");
    if (text::trim(credential.SealedPayload).empty())
        return fail("sealed credential payload is required");

    // Only opencode's credentials depend on the backend alone.
    std::string_view const subject = pairing.adapter == "opencode" ? "backend" : "adapter";
    // This must come before the comparison of formats: for "cursor-agent" the row has an empty
    // format, and a credential whose own Format is empty would otherwise match it.
    if (pairing.credentialFormat.empty())
        return fail("credential is not accepted by {}", subject);
    if (credential.Format != pairing.credentialFormat)
        return fail("credential format is not supported by {}", subject);
    return {};
}

} // namespace

Result<> ValidateTarget(ExecutionTarget const& target)
{
    if (!target.ServiceTier.empty() && (target.AdapterID != "codex-cli" || target.ServiceTier != "fast"))
        return fail("speed selection is not supported by this adapter");
    TRY(validateControls(target));

    auto const adapter = text::trim(target.AdapterID);
    auto const backend = text::trim(target.BackendID);
    if (std::ranges::find(pairings, adapter, &Pairing::adapter) == std::end(pairings))
        return fail("adapter is not supported");
    // The adapter is known by now, so a miss is due to the backend: "opencode" with a blank
    // backend fails here, while "codex-cli" with a blank one passes.
    auto const* pairing = std::ranges::find_if(
        pairings, [&](Pairing const& known) { return known.adapter == adapter && known.backend == backend; });
    if (pairing == std::end(pairings))
        return fail("backend is not supported by adapter");

    // White space goes first and slashes at the end second, so the canonical URL followed by "/ "
    // is accepted too.
    TRY(validateEndpoint(text::trimRight(text::trim(target.Endpoint), "/"), backend));
    // A missing credential is no failure here, as a planner may rely on the agent's.
    // ValidateExecution decides whether one is needed.
    return target.Credential ? validateCredential(*target.Credential, *pairing) : Result<>();
}

Result<> ValidateExecution(BuildExecution const& execution)
{
    // The names are bound in the order in which BuildExecution declares its members. Agent and
    // planner have the same type, so swapping the members would swap the roles here without a
    // compile error.
    auto const& [version, agent, planner] = execution;
    if (version != 2)
        return fail("unsupported bridge protocol version");
    TRY(within("agent execution target", ValidateTarget(agent)));
    if (needsCredential(agent) && !agent.Credential)
        return fail("agent execution target requires a credential");

    // A planner without an adapter ends the validation before its other fields are read.
    if (text::trim(planner.AdapterID).empty())
        return {};
    TRY(within("planner execution target", ValidateTarget(planner)));
    // With the same adapter and backend, the planner may leave out its credential or repeat the
    // agent's. If both use "openrouter" but with different adapters, the planner fails: without a
    // credential at the next check, with one at the check after it.
    bool const sharesCredential
        = agent.Credential && planner.AdapterID == agent.AdapterID && planner.BackendID == agent.BackendID;
    if (needsCredential(planner) && !planner.Credential && !sharesCredential)
        return fail("planner execution target requires a credential");
    if (planner.Credential && !(sharesCredential && planner.Credential == agent.Credential))
        return fail("independent planner credentials are not supported");
    return {};
}

std::string_view AdapterCLI(std::string_view adapterId)
{
    static constexpr Name tools[] = {
        { "claude-code", "claude" },
        { "codex-cli", "codex" },
        { "opencode", "opencode" },
        { "cursor-agent", "cursor" },
        { "local-llama", "local" },
        { "cloud-ai", "cloud" },
    };
    return lookUp(tools, text::trim(adapterId));
}

// The format of "openrouter" has no row, so its result is empty. Unlike in AdapterCLI, white space
// around the argument prevents a match.
std::string_view CredentialLegacyType(std::string_view format)
{
    static constexpr Name types[] = {
        { codexAuth, "codex_auth_json" },
        { claudeCredentials, "claude_credentials" },
        { openCodeKey, "opencode_go_key" },
    };
    return lookUp(types, format);
}

std::string_view CanonicalEndpoint(std::string_view backendId)
{
    static constexpr Name endpoints[] = {
        { "openrouter", openRouterAPIv1 },
        { "opencode-go", openCodeGoAPI },
    };
    return lookUp(endpoints, backendId);
}

} // namespace zelvik::bridgeprotocol
