#include "hub/bridge.h"

namespace zelvik {

using namespace std::chrono_literals;

Bridge::Bridge(Foundation prepared)
    : foundation(std::move(prepared))
    , diagnostics(foundation.diagnostics ? *foundation.diagnostics : silentLog())
    , tasks(root_.context(), foundation.log)
    , AIRuntimeRegistry(foundation.log)
    , skillSync(*foundation.config, skills, foundation.log)
    , skillDelivery(*foundation.config, skills, skillSync, tasks)
    , wiki(*foundation.config, *foundation.cache, nullptr, tasks, foundation.log)
    , builderTools(*foundation.config, diagnostics)
    , builderEvents(toolNonces, nullptr, diagnostics)
    , artifactTools(*foundation.config)
    , artifactRoutes(nullptr)
    , tools({ .wiki = &wiki.readTools,
          .office = &artifactTools,
          .synced = &wiki.syncedTools,
          .builder = &builderTools,
          .write = &wiki.writeTools,
          .skills = &skillDelivery,
          .web = &wiki.webTools,
          .edit = &wiki.editTools })
    , mcp(foundation.stamps.Version, tools, skillDelivery,
          { std::bind_front(&ArtifactTools::maybeSurfaceGeneratedArtifact, &artifactTools) })
    , statusRoutes(foundation.stamps, foundation.runtime, *foundation.config, foundation.device.get(),
          &AIRuntimeRegistry, foundation.log)
    , settingsRoutes(*foundation.config, foundation.device.get(), foundation.log,
          { .onSignedIn = [this] { registerDevice(); },
              .refreshProviders = [this] { return AIRuntimeRegistry.Close(); } })
    , deviceRoutes(*foundation.device, sealKey(), identity())
    , remoteHostRoutes(*foundation.config, identity())
{
}

void Bridge::Shutdown()
{
    std::call_once(shutdown_, [this] {
        (void)AIRuntimeRegistry.Close();
        stop();
    });
}

void Bridge::registerDevice()
{
    tasks.start("device registration", [this](Context const& context) {
        registerDeviceKey(context, *foundation.config, *foundation.device, sealKey(), foundation.log);
    });
}

void Bridge::close()
{
    root_.cancel();
    for (auto const& name : tasks.join(3s))
        foundation.log("warning: {} did not end in time", name);
    foundation.cache->close();
    if (foundation.diagnostics)
        foundation.diagnostics->close();
}

} // namespace zelvik
