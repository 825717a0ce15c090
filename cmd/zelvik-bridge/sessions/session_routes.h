// The routes /ai-runtime/provider-instance/ and /ai-runtime/session/.
#pragma once

#include "api/route_table.h"
#include "sessions/admission.h"
#include "sessions/controls.h"
#include "sessions/turn.h"

namespace zelvik::sessions {

// Updates the providers' lists of models, and returns when that is done or the context has ended.
using CatalogueRefresh = std::function<void(Context const&)>;

class SessionRoutes {
public:
    SessionRoutes(ConfigStore const&, TurnEnvironment const&, CatalogueRefresh);

    void registerRoutes(api::RouteTable&);

private:
    // A request below /ai-runtime/session/<sessionId>/<operation>/<requestKey>.
    struct Call {
        http::Request& request;
        http::Reply& reply;
        Caller const& caller;
        std::string sessionId;
        std::string operation;
        std::string requestKey;
    };

    void handleAIRuntimeProviders(http::Request&, http::Reply&);
    void handleAIRuntimeSessions(http::Request&, http::Reply&);

    void handleAIRuntimeAdmission(Call const&);
    void handleAIRuntimeSegmentTransition(Call const&);
    void handleAIRuntimeTurn(Call const&);
    void handleAIRuntimeReplay(Call const&);
    void handleAIRuntimeResolution(Call const&);
    void handleAIRuntimeControl(Call const&);
    void handleAIRuntimeCloudSync(Call const&);
    void handleAIRuntimeArtifact(Call const&);

    ConfigStore const& config_;
    TurnEnvironment const& turns_;
    CatalogueRefresh const refreshCatalogues_; // may be empty
    Log& diagnostics_;
    Admissions admissions_;
    TurnControls controls_;
};

} // namespace zelvik::sessions
