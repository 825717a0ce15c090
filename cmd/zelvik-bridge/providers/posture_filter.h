// Answers the permission requests of a chat's tool that the turn's posture or the user's earlier answers allow, by the
// same rules for every tool.
#pragma once

#include "lib/airuntimeprotocol/adapter.h"
#include "permission/rules.h"
#include "providers/session_approvals.h"

namespace zelvik::providers {

// Reads the rules in force. Optional; without it the user is asked everything.
using Rules = std::function<permission::permissionRuleset()>;

// A filter for the turn's events. The user gets to see the other requests, also those that a rule would deny. Empty for
// a turn that asks somebody else: a run of the code agent, which has a broker, or one that nobody watches.
//
// Nothing is allowed once the turn's context has ended. The folder is where the tool works if the request names none.
std::function<bool(airuntimeprotocol::EventEnvelope const&)> postureFilter(Context const& turn, Rules const&,
    std::shared_ptr<SessionApprovals> const&, std::shared_ptr<airuntimeprotocol::Adapter> const&,
    airuntimeprotocol::ExecutionRequest const&, std::string const& folder);

} // namespace zelvik::providers
