#include "sessions/caller.h"

#include "base/text.h"
#include "core/sanitize.h"
#include "lib/airuntimeprotocol/failure_code.h"

namespace zelvik::sessions {

bool isDiskFull(Error const& error)
{
    return airuntimeprotocol::failureCodeOf(error.text()) == airuntimeprotocol::FailureCode::diskFull;
}

std::string_view databaseFailureCode(Error const& error)
{
    static constexpr struct {
        std::string_view words; // SQLite's
        std::string_view code;
    } failures[] = {
        { "database is locked", "database_locked" },
        { "readonly database", "database_read_only" },
        { "unable to open database", "database_read_only" },
        { "disk image is malformed", "database_damaged" },
        { "file is not a database", "database_damaged" },
    };
    for (auto const& [words, code] : failures) {
        if (error.is(Cause::Database) && error.text().contains(words))
            return code;
    }
    return {};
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

Result<std::string> providerForLocalSession(
    runtime::Runtime const& runtime, Caller const& caller, std::string_view sessionId)
{
    auto session = TRY(failsAs(errUnknownResource, runtime.ledger.LoadSession(caller.scope, sessionId)));
    return std::move(session.segment.ProviderInstanceID);
}

Result<> checkGrant(
    Context const& context, runtime::Runtime const& runtime, Caller const& caller, std::string_view posture)
{
    return failsAs(errGrantRefused, runtime.grants.ensureOfflineRuntimeGrant(context, caller.config, posture));
}

} // namespace zelvik::sessions
