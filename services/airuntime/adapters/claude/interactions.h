// The approvals and questions of one session that wait for the user.
#pragma once

#include "services/airuntime/open_requests.h"

namespace zelvik::airuntime::claude {

inline constexpr ErrorKind errInteractionNotPending { "Claude interaction request is not pending" };

struct Interaction {
    enum class Kind { Approval, Question };
    Kind kind;
    std::string subject; // the action or the prompt
};

using Interactions = OpenRequests<Interaction>;

} // namespace zelvik::airuntime::claude
