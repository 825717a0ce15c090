// Runs turns on Codex, through one `codex app-server` process that serves all sessions. A session is a Codex thread;
// its id is the native session reference.
#pragma once

#include "base/tasks.h"
#include "lib/airuntimeprotocol/adapter.h"
#include "services/airuntime/adapters/codex/app_server.h"
#include "services/airuntime/adapters/codex/turn_parameters.h"

namespace zelvik::airuntime::codex {

struct ThreadConfig {
    json::Object Values;           // override Codex's settings for this thread, such as "mcp_servers"
    std::function<void()> CleanUp; // called once, when the turn has ended or could not start; optional
};

using ThreadConfigResolver
    = std::function<Result<ThreadConfig>(Context const&, airuntimeprotocol::ExecutionRequest const&)>;

struct Config {
    airuntimeprotocol::ProviderInstance Instance; // its provider is "codex"
    std::unique_ptr<RPCTransport> Transport;      // to the app-server
    std::string WorkingDirectory;                 // of requests that name none, as Codex sees it
    ClientInfo Client;                            // how we introduce ourselves
    std::int64_t SupportedProtocolMajor = 1;
    AttachmentResolver Attachments;                   // optional; without it, requests may have no attachments
    ThreadConfigResolver ThreadSettings;              // optional
    std::function<void(std::string_view)> Diagnostic; // gets lines without message contents; optional
    // How often a running turn is compared with what Codex has stored, in case a notification was lost.
    Duration ReconcileInterval = std::chrono::seconds(10);
};

// When the lifetime context ends, turns end without a last event, so that they can be continued after a restart.
Result<std::shared_ptr<airuntimeprotocol::Adapter>> New(Config, Context const& lifetime, Clock&, Log&);

} // namespace zelvik::airuntime::codex
