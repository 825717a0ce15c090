#include "sessions/caller.h"

#include "base/text.h"
#include "core/sanitize.h"
#include "lib/airuntimeprotocol/failure_code.h"

namespace zelvik::sessions {

bool isDiskFull(Error const& error)
{
    return airuntimeprotocol::failureCodeOf(error.text()) == airuntimeprotocol::FailureCode::diskFull;
}

std::string loggable(Error const& error)
{
    return text::quote(sanitizeManagedDiagnostic(error.text()));
}

Result<Caller> signedInCaller(ConfigStore const& store)
{
    auto config = store.snapshot();
    runtime::localAIRuntimeScope const scope { config.tenant_id, config.user_id };
    if (!scope.valid())
        return fail(errSignInRequired);
    return Caller { std::move(config), scope };
}

std::string providerForLocalSession(runtime::Runtime const& runtime, Caller const& caller, std::string_view sessionId)
{
    auto const session = runtime.ledger.LoadSession(caller.scope, sessionId);
    return session ? session->segment.ProviderInstanceID : std::string();
}

Result<> checkGrant(
    Context const& context, runtime::Runtime const& runtime, Caller const& caller, std::string_view posture)
{
    return failsAs(errGrantRefused, runtime.grants.ensureOfflineRuntimeGrant(context, caller.config, posture));
}

} // namespace zelvik::sessions
