// The agent's requests: permissions and questions, which become runtime events until the user answers, and plans.
#pragma once

#include "lib/airuntimeprotocol/adapter.h"
#include "services/airuntime/adapters/cursor/session.h"
#include "services/airuntime/rpc_connection.h"

namespace zelvik::airuntime::cursor {

// Every request gets an answer, now or later. The agent would wait for ever for one that is ignored.
void handleRequest(Sessions const&, RPCConnection&, RPCMessage const&);

// Ends the requests that still wait for the user, as an agent may wait for them before it ends the turn.
void cancelRequests(Session&, RPCConnection&);

// A refused answer leaves the request pending, so that the user can answer again.
Result<> resolveApproval(Session&, RPCConnection&, airuntimeprotocol::ApprovalResolution const&);
Result<> resolveQuestion(Session&, RPCConnection&, airuntimeprotocol::QuestionResolution const&);

// The id of the first option that carries out a decision ("allow", "deny" or a synonym) with a scope.
std::optional<std::string> selectPermissionOption(
    std::vector<PermissionOption> const&, std::string_view decision, std::string_view scope);

} // namespace zelvik::airuntime::cursor
