// The hub: owns the services of one bridge process, makes them in the right order and ends them in the right order.
// Only start-up, the daemon and the route table know it; a feature is given what it needs by name.
#pragma once

#include "artifacts/artifact_routes.h"
#include "artifacts/artifact_tools.h"
#include "base/tasks.h"
#include "builder/builder_tools.h"
#include "core/cache_schema.h"
#include "core/console_log.h"
#include "core/device_key.h"
#include "core/device_routes.h"
#include "core/diagnostic_log.h"
#include "core/remote_host_routes.h"
#include "hub/settings_routes.h"
#include "hub/status_routes.h"
#include "mcp/server.h"
#include "skills/skill_delivery.h"
#include "wiki/wiki.h"

#include <mutex>

namespace zelvik {

// What start-up has prepared when the hub is built.
struct Foundation {
    BuildStamps stamps;
    std::string runtime; // "desktop" or "hosted"
    ConsoleLog& log;
    std::unique_ptr<ConfigStore> config;
    std::unique_ptr<DiagnosticLog> diagnostics; // null when it could not be opened
    std::unique_ptr<DeviceState> device;
    std::optional<Keypair> sealKey; // the next two are missing when they could not be loaded
    std::optional<RemoteHostIdentity> remoteHostIdentity;
    std::unique_ptr<DB> cache;
};

class Bridge {
public:
    explicit Bridge(Foundation);

    // Asks the running mode to end: requests in flight get their time, everything else follows. Returns at once.
    void stop() { stopping_.cancel(); }
    Context const& untilStop() const { return stopping_.context(); }

    // Ends the services that hold processes of their own, so that none can be started any more, then stop(). Only the
    // first call does it; every other one waits until it is done.
    void Shutdown();

    // After Shutdown(): ends the background work and closes the cache and the diagnostic log.
    void close();

    // Tells the cloud this desktop's key, in the background.
    void registerDevice();

    bool isDesktop() const { return foundation.runtime == "desktop"; }

    Foundation const foundation;
    Keypair const* sealKey() const { return foundation.sealKey ? &*foundation.sealKey : nullptr; }
    RemoteHostIdentity const* identity() const
    {
        return foundation.remoteHostIdentity ? &*foundation.remoteHostIdentity : nullptr;
    }

private:
    Cancellation root_ { Context::background() };
    Cancellation stopping_ { Context::background() };
    std::once_flag shutdown_;

public: // in the order in which they need each other
    Log& diagnostics;
    Tasks tasks; // end with the root context
    localAIRuntimeRegistry AIRuntimeRegistry;

    skillCache skills;
    SkillSync skillSync;
    SkillDelivery skillDelivery;

    Wiki wiki;

    ToolNonces toolNonces;
    BuilderTools builderTools;
    BuilderEvents builderEvents;
    ArtifactTools artifactTools;
    ArtifactRoutes artifactRoutes;

    ToolCatalogue tools;
    MCPServer mcp;

    StatusRoutes statusRoutes;
    SettingsRoutes settingsRoutes;
    DeviceRoutes deviceRoutes;
    RemoteHostRoutes remoteHostRoutes;
};

} // namespace zelvik
