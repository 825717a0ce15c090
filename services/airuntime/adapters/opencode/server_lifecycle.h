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

    // Ends the server until the next Ensure(). Returns false if it must go on because it runs a command.
    virtual bool CloseIfIdle() = 0;
};

} // namespace zelvik::airuntime::opencode
