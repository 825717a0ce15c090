/*
 * Reads cloud conversation numbers out of plain and colon-separated ids and picks the one for a
 * builder turn.
 */
#include "toolcontext/conversation_id.h"

#include "base/text.h"
#include "toolcontext/tool_context.h"

namespace zelvik::toolcontext {

bool isCloudConversationID(std::string_view id)
{
    return parseLocalToolID(id) != 0;
}

std::vector<std::string> conversationEnv(std::string_view conversationID)
{
    if (!isCloudConversationID(conversationID))
        return {};
    return { fmt::format("ZELVIK_CONVERSATION_ID={}", text::trim(conversationID)) };
}

std::uint64_t trailingRuntimeResourceID(std::string_view id)
{
    auto const last = text::split(text::trim(id), ':').back();
    // Refuses "site: 42", whose space parseLocalToolID would ignore.
    return last == text::trim(last) ? parseLocalToolID(last) : 0;
}

std::string managedBuilderConversationID(airuntimeprotocol::ExecutionRequest const& request)
{
    if (request.ArtifactRequest && request.ArtifactRequest->ConversationID != 0)
        return std::to_string(request.ArtifactRequest->ConversationID);
    auto const id = text::trim(request.LogicalConversationID);
    auto const number = trailingRuntimeResourceID(id);
    // An id that is a number as a whole stays as written: "042" remains "042", but "site:042"
    // becomes "42".
    return number == 0 || isCloudConversationID(id) ? std::string(id) : std::to_string(number);
}

} // namespace zelvik::toolcontext
