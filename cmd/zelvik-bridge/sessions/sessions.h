// The AI runtime as pages use it: the /ai-runtime routes, and the recovery of turns after a restart.
#pragma once

#include "sessions/recovery.h"
#include "sessions/session_routes.h"

namespace zelvik::sessions {

class Sessions {
public:
    // Turns end when `untilStop` does, or at stop().
    Sessions(ConfigStore const&, runtime::Runtime&, builder::BuilderEvents&, Context const& untilStop, Log& log,
        Log& diagnostics, CatalogueRefresh = {});
    ~Sessions() { running_.cancel(); }

    // Adds nothing when the legacy generation is selected.
    void registerRoutes(api::RouteTable&);

    // At the daemon's start, before any provider is registered: decides what becomes of the turns that were running.
    void classifyUnfinishedTurns();

    // After the providers are registered and before requests are served: re-attaches the turns that can be continued.
    void start() { recovery_.start(); }

    // After every sign-in: re-attaches that user's turns as well.
    void onSignedIn() { recovery_.onSignedIn(); }

    // Returns false if the record of the file could not be kept, or the conversation is none of the signed-in user's.
    bool keepOfficeRecord(
        std::string_view conversationId, airuntimeprotocol::AttachmentRef const& file, std::string_view record) const;

    int runningTurns() const { return turns_.running->count(); }

    // Leaves the running turns for the next start. Call it before the providers are closed, or the turns would fail.
    void stop();

private:
    ConfigStore const& config_;
    Log& log_;
    Cancellation running_;
    TurnEnvironment const turns_;
    SessionRoutes routes_;
    TurnRecovery recovery_;
};

} // namespace zelvik::sessions
