// The routes through which the shell enables remote access and approves remote hosts. Callers must send the signed-in
// account's access token.
#pragma once

#include "api/route_table.h"
#include "core/config_file.h"
#include "device/remote_host_identity.h"

namespace zelvik::device {

class RemoteHostRoutes {
public:
    // An identity that couldn't be loaded is null.
    RemoteHostRoutes(ConfigStore& config, RemoteHostIdentity const* identity)
        : config_(config)
        , identity_(identity)
    {
    }

    void registerRoutes(api::RouteTable&);

    void handleRemoteHostAccess(http::Request&, http::Reply&);
    void handleRemoteHostApproval(http::Request&, http::Reply&);

private:
    ConfigStore& config_;
    RemoteHostIdentity const* const identity_;
};

} // namespace zelvik::device
