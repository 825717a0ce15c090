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

    // Makes sure that a server runs and answers. It may take long. A server that is busy with turns isn't asked, and
    // goes on unless it has ended: it can be slow to answer, and the turns would end with it.
    virtual Result<ServerInfo> Ensure(Context const&, bool isBusy) = 0;

    // End the server until the next Ensure(). The first returns false if it must go on because it runs a command.
    virtual bool CloseIfIdle() = 0;
    virtual void Close() = 0;
};

} // namespace zelvik::airuntime::opencode
