// Saves what a coding tool has written as the answer of its cloud conversation.
#pragma once

#include "generation/generation.h"

namespace zelvik::agentcli {

// Does nothing for a generation that a newer one has replaced, or without a cloud conversation. The context should end
// at shutdown; the answer is then queued.
void persistRunAnswer(Context const&, generation::AnswerStore&, std::string_view conversationID, std::string_view cli,
    generation::activeGen const&);

} // namespace zelvik::agentcli
