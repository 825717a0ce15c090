// Where the adapter gets a running OpenCode server from.
#pragma once

#include "base/context.h"

namespace zelvik::airuntime::opencode {

struct ServerInfo {
    std::string BaseURL; // with the user and password: don't log it
    std::string Version; // empty when it is not known
};

class ServerLifecycle {
public:
    virtual ~ServerLifecycle() = default;

    // Makes sure that a server runs and answers. It may take long.
    virtual Result<ServerInfo> Ensure(Context const&) = 0;
};

} // namespace zelvik::airuntime::opencode
