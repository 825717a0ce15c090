#include "agentcli/run_answer.h"

#include "base/text.h"
#include "toolcontext/conversation_id.h"

namespace zelvik::agentcli {

void persistRunAnswer(Context const& context, generation::AnswerStore& answers, std::string_view conversationID,
    std::string_view cli, generation::activeGen const& generation)
{
    if (generation.isDiscarded() || !toolcontext::isCloudConversationID(conversationID))
        return;
    answers.persistAssistantMessage(context, std::string(text::trim(conversationID)), fmt::format("cli:{}", cli),
        generation.contentString(), generation.idempotencyKey());
}

} // namespace zelvik::agentcli
