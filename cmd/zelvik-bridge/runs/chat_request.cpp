#include "runs/chat_request.h"

#include "base/text.h"

namespace zelvik::runs {

bool codeAgentChatRequest::isCompletionMode() const
{
    return toolsDisabled || text::equalsIgnoringCase(text::trim(Mode), "complete");
}

} // namespace zelvik::runs
