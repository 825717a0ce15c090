// Who a request to the AI runtime is made for, and why it can be refused.
#pragma once

#include "runtime/runtime.h"

namespace zelvik::sessions {

// The operations of this folder fail with one of these kinds when the caller should know the reason; runtime_http.h
// maps them to statuses, and also a full disk and an error of the ledger's database. Any other error is an internal
// failure.
inline constexpr ErrorKind errInvalidRequest { "the request is invalid" };
inline constexpr ErrorKind errSignInRequired { "bridge authentication is required" };
inline constexpr ErrorKind errGrantRefused { "no offline grant" }; // the error's own text is meant for the user
inline constexpr ErrorKind errUnknownResource { "no such session, segment, request or provider" };
inline constexpr ErrorKind errConflict { "not possible in the current state" };
inline constexpr ErrorKind errUpstreamFailed { "the provider or the cloud refused" };
inline constexpr ErrorKind errUnavailable { "the provider or the cloud is not available" };

bool isDiskFull(Error const&);

// Why the ledger can't be read or written, as a code for which the pages have a sentence. Empty for other errors.
std::string_view databaseFailureCode(Error const&);

// Gives an error this kind and keeps its text. An error of the database stays one, as it doesn't say whether the thing
// exists.
template <class T>
Result<T> failsAs(ErrorKind const& kind, Result<T> result)
{
    if (result || result.error().is(Cause::Database))
        return result;
    return fail(Error(result.error().text(), kind));
}

// An error's text for a diagnostic line: sanitised and quoted.
std::string loggable(Error const&);

// One snapshot for the whole request, so that a sign-in in the middle never mixes two accounts.
struct Caller {
    Config config;
    runtime::localAIRuntimeScope scope;
};

Result<Caller> signedInCaller(ConfigStore const&); // fails with errSignInRequired

// The provider instance id of the session's current segment.
Result<std::string> providerForLocalSession(runtime::Runtime const&, Caller const&, std::string_view sessionId);

// Fails with errGrantRefused.
Result<> checkGrant(Context const&, runtime::Runtime const&, Caller const&, std::string_view posture);

} // namespace zelvik::sessions
