#include "opencode/engine_backend.h"

#include "base/crypto.h"
#include "base/text.h"

namespace zelvik::opencode {

std::string normalizeReasoningEffort(std::string_view effort)
{
    auto normalized = text::toLower(text::trim(effort));
    return text::isOneOf(normalized, { "disable", "disabled" }) ? "off" : normalized;
}

Result<launch::openRouterOverride> unsealOpenRouter(
    runs::SealedBackend const& backend, Keypair const* sealKey, Log& log)
{
    auto const address = text::trim(backend.BaseURL);
    auto const sealed = text::trim(backend.Sealed);
    if (address.empty() || sealed.empty())
        return fail("the selected opencode backend requires a sealed credential");
    if (!sealKey)
        return fail("this agent cannot open the selected opencode credential");
    auto key = sealKey->Open(sealed);
    if (!key) {
        log("opencode: could not unseal the OpenRouter key (re-register this device?): {}", key.error().text());
        return fail("could not open the selected opencode credential");
    }
    if (key->empty())
        return fail("the selected opencode credential is empty");
    return launch::openRouterOverride { std::string(address), std::string(text::trim(backend.Model)), *std::move(key) };
}

Result<launch::openRouterOverride> applyEngineBackend(runs::RunRecord& record, runs::RunParameters& parameters,
    std::string_view provider, Keypair const* sealKey, Log& log)
{
    auto const& backend = parameters.backend;
    if (record.Cli != "opencode") {
        bool const hasBackend = !text::isBlank(backend.BaseURL) || !text::isBlank(backend.Sealed);
        return hasBackend ? unsealOpenRouter(backend, sealKey, log) : launch::openRouterOverride();
    }
    parameters.engineProvider = launch::normalizeEngineProvider(provider);
    if (parameters.engineProvider == "subscription") {
        record.Model = record.CLIModel;
        return launch::openRouterOverride();
    }
    record.Model = text::trim(backend.Model);
    if (parameters.engineProvider == "local")
        return launch::openRouterOverride { .Model = record.Model };
    return unsealOpenRouter(backend, sealKey, log);
}

} // namespace zelvik::opencode
