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
    runs::SealedBackend const& backend, Keypair const* sealKey, Log& log, SealedKeyErrors const& errors)
{
    auto const refuse = [](std::string_view message) { return fail(Error(std::string(message))); };
    auto const address = text::trim(backend.BaseURL);
    auto const sealed = text::trim(backend.Sealed);
    if (address.empty() || sealed.empty())
        return refuse(errors.incomplete);
    if (!sealKey)
        return refuse(errors.noDeviceKey);
    auto opened = sealKey->Open(sealed);
    if (!opened) {
        log("{} (re-register this device?): {}", errors.logged, opened.error().text());
        return refuse(errors.notOpened);
    }
    crypto::ScopedWipe const wipe(*opened);
    std::string key(text::trim(*opened));
    if (key.empty())
        return refuse(errors.empty);
    return launch::openRouterOverride { std::string(address), std::string(text::trim(backend.Model)), std::move(key) };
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
