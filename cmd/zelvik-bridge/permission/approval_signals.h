// The permission request of an AI provider's tool, in the terms of the permission rules.
#pragma once

#include "lib/airuntimeprotocol/event_envelope.h"
#include "permission/signals.h"

namespace zelvik::permission {

// The folder is where the tool works.
permissionSignals approvalSignals(airuntimeprotocol::ApprovalEvent const&, std::string const& folder);

} // namespace zelvik::permission
