// Owns the features of one bridge process: constructs them in dependency order and stops them in reverse.
// Only hub/ includes this header; a feature gets its dependencies through its constructor.
#pragma once

#include "agentchat/agentchat.h"
#include "artifacts/artifacts.h"
#include "builder/builder.h"
#include "builds/builds.h"
#include "chat/chat.h"
#include "codeagent/codeagent.h"
#include "completions/completions.h"
#include "core/console_log.h"
#include "core/diagnostic_log.h"
#include "device/device.h"
#include "embeddings/embeddings.h"
#include "generation/generation.h"
#include "hub/data_folder_lock.h"
#include "launch/tool_launcher.h"
#include "lifecycle/interview_route.h"
#include "llmserver/model_setup.h"
#include "mcp/server.h"
#include "opencode/engine.h"
#include "permission/permission.h"
#include "providers/providers.h"
#include "runs/runs.h"
#include "runtime/runtime.h"
#include "sandbox/sandbox.h"
#include "sessions/sessions.h"
#include "settings/settings.h"
#include "skills/skills.h"
#include "speech/speech.h"
#include "sync/sync.h"
#include "terminal/terminal_routes.h"
#include "webtools/web_tools.h"
#include "wiki/wiki.h"

#include <mutex>

namespace zelvik {

// What start-up has opened before the features are constructed.
struct Foundation {
    BuildStamps stamps;
    std::string runtime; // "desktop" or "hosted"
    bool isDaemon = true;
    ConsoleLog& log;
    launch::Environment environment; // for finding and starting tools
    std::unique_ptr<ConfigStore> config;
    std::unique_ptr<DiagnosticLog> diagnostics; // null when it could not be opened
    std::unique_ptr<DeviceState> device;
    device::Keys keys;
    std::unique_ptr<DB> cache;
    std::unique_ptr<runtime::localAIRuntimeStore> ledger;
};

class Bridge {
public:
    explicit Bridge(Foundation);

    // The routes of the daemon's runtime profile.
    void registerDaemonRoutes(api::RouteTable&);

    // Starts the daemon's background work.
    void startDaemonTasks();

    // Asks the running mode to stop. Returns at once; requests in flight get a grace period.
    void stop() { stopping_.cancel(); }
    Context const& untilStop() const { return stopping_.context(); }

    // Stops the features that own child processes, so that none can be started any more, then calls stop(). Runs once;
    // concurrent calls wait until it has finished.
    void Shutdown();

    // After Shutdown(): cancels and joins the background tasks, then closes the cache and the diagnostic log.
    void close();

    bool isDesktop() const { return foundation.runtime == "desktop"; }

    Foundation const foundation;

private:
    void startShutdown();
    codeagent::SandboxState inspectSandbox(Context const&);

    Cancellation root_ { Context::background() };
    Cancellation stopping_ { Context::background() };
    std::once_flag shutdown_;
    DataFolderLock dataFolder_;

public:
    Log& diagnostics;
    Tasks tasks; // cancelled by close()

    // The features, each after those it depends on.
    launch::ToolLauncher launcher;
    generation::Generation generation;
    device::Device device;
    llmserver::LocalModels localModels;
    skills::Skills skills;
    webtools::WebTools webTools;
    runtime::Runtime runtime;
    permission::Permission permission;
    embeddings::Embeddings embeddings;
    llmserver::ModelSetup modelSetup;
    speech::Speech speech;
    builder::Builder builder;
    artifacts::Artifacts artifacts;
    wiki::Wiki wiki;
    providers::Providers providers;
    runs::Runs runs;
    mcp::ToolCatalogue tools;
    mcp::MCPServer mcp;
    chat::Chat chat;
    sync::Sync sync;
    settings::Settings settings;
    sessions::Sessions sessions;
    terminal::TerminalRoutes terminals;
    agentcli::ToolSessions toolSessions;
    agentchat::AgentChat agentChat;
    opencode::Engine openCodeEngine;
    gateway::modelCredentialGateway modelCredentials;
    sandbox::Sandbox sandbox;
    codeagent::CodeAgent codeAgent;
    completions::Completions completions;
    lifecycle::InterviewRoute interview;
    builds::Builds builds;
};

} // namespace zelvik
