#include "providers/providers.h"

#include "base/log.h"
#include "base/text.h"
#include "providers/cloud_adapter.h"
#include "providers/local_llama_adapter.h"

namespace zelvik::providers {

namespace {

constexpr Duration registrationTimeout = std::chrono::seconds(10);

} // namespace

Providers::Providers(ConfigStore const& config, std::string_view installId, llmserver::LocalModels& models,
    runtime::localAIRuntimeRegistry& registry, Tasks& tasks, Log& log, Clock& clock)
    : config_(config)
    , runnerID_(fmt::format("desktop:{}", text::isBlank(installId) ? "local" : text::trim(installId)))
    , models_(models)
    , registry_(registry)
    , tasks_(tasks)
    , log_(log)
    , clock_(clock)
{
}

void Providers::start()
{
    std::lock_guard lock(mutex_);
    if (auto const registered = bootstrapManagedAIRuntimeProviders(); !registered)
        log_("warning: managed AI runtime providers unavailable: {}", registered.error().text());
}

Result<> Providers::refreshManagedAIRuntimeProviders()
{
    std::lock_guard lock(mutex_);
    TRY(registry_.Close());
    return bootstrapManagedAIRuntimeProviders();
}

void Providers::stop()
{
    lifetime_.cancel();
    std::lock_guard const waitForRegistration(mutex_);
}

Result<> Providers::bootstrapManagedAIRuntimeProviders()
{
    TRY(lifetime_.context().check());
    if (!cloud_)
        cloud_ = TRY(newCloudCompletionAdapter(config_, runnerID_, tasks_, clock_));
    registerManagedProvider(cloud_);
    if (!local_)
        local_ = TRY(newLocalLlamaAdapter(config_, models_, runnerID_, tasks_, clock_));
    registerManagedProvider(local_);
    return {};
}

void Providers::registerManagedProvider(std::shared_ptr<airuntimeprotocol::Adapter> adapter)
{
    auto const context = lifetime_.context().withTimeout(registrationTimeout);
    if (auto const registered = registry_.Register(context, std::move(adapter)); !registered)
        log_("ai runtime: provider registration failed: {}", registered.error().text());
}

} // namespace zelvik::providers
