// OpenCode's requests for permission, decided by the permission broker.
#pragma once

#include "permission/broker.h"
#include "runs/run.h"

namespace zelvik::opencode {

struct opencodePermission {
    std::string ID;
    std::string SessionID;
    std::string Type; // "bash", "edit", "webfetch" …
    std::string Title;
    json::Object Metadata;
};

// The request as the permission rules know it: a tool and its input.
struct ToolCall {
    std::string tool;
    json::Object input;
};
ToolCall opencodePermissionToToolInput(opencodePermission const&);

// Waits for the user if the rules don't decide. `generation` shows the request; it may be null.
permission::permissionDecision decidePermission(Context const&, permission::permissionBroker&,
    runs::codeAgentRun const&, std::shared_ptr<generation::activeGen> const& generation, opencodePermission const&);

} // namespace zelvik::opencode
