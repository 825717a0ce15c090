// Updates the shell itself: asks the service for a newer release, asks the person, stops the bridge, downloads and
// verifies the package, and hands over to it.
#pragma once

#include "lib/bridge_supervisor.h"
#include "net/http_client.h"
#include "web_bundle/service_addresses.h"

namespace zelvik {

class UpdateFlow {
public:
    using Fetch = std::function<Result<http::Answer>(Context const&, http::Outgoing const&)>;

    // The log is the shell's standard output. The tasks must be joined before this object goes.
    UpdateFlow(ShellWindow&, BridgeSupervisor&, Tasks&, Log& output, Clock& = systemClock(), Fetch = http::send,
        std::string_view public_key = UPDATE_PUBLIC_KEY);

    // Both run in the background; neither is for an installation that the system updates. Only the manual one says so
    // when there is nothing new.
    void launch_update_check();
    void manual_update_check();

    // The pages' command. Takes as long as the person and the network do: not for the window's thread.
    Result<> check_for_updates_now(Context const&);

private:
    Result<> run_update_flow(Context const&, bool manual);

    ShellWindow& window_;
    BridgeSupervisor& supervisor_;
    Tasks& tasks_;
    Log& output_;
    Clock& clock_;
    Fetch const fetch_;
    std::string_view const public_key_;
};

} // namespace zelvik
