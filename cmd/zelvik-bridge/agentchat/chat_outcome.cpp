/*
 * Turns the way a turn has ended into words. The stall flag, the context, the tool's result and
 * the answer so far decide what the user is told. The context alone gives the state for
 * diagnostics, while the output's tail and the error make up the detail.
 */
#include "agentchat/chat_outcome.h"

#include "base/text.h"
#include "net/http.h"

namespace zelvik::agentchat {

std::string_view chatRunOutcome(Context const& context, bool stalled, std::string_view content, Result<> const& outcome)
{
    // Tested before the context, because a stalled tool is stopped by ending that context and
    // would otherwise pass for a silent stop.
    if (stalled)
        return "The assistant stopped responding. Please try again.";
    if (context.cancelled())
        return {};
    if (context.deadlineExceeded())
        return "The assistant timed out before responding. Please try again.";
    // Claude Code prints its own errors as if they were the answer, and only its exit status tells them apart.
    return !outcome || text::isBlank(content) ? noResponseMessage : std::string_view();
}

std::string_view cliChatContextState(Context const& context)
{
    if (context.cancelled())
        return "cancelled";
    return context.deadlineExceeded() ? "deadline_exceeded" : "completed";
}

std::string chatErrorDetail(std::string_view outputTail, Result<> const& outcome)
{
    auto const tail = text::trim(outputTail);
    if (outcome)
        return std::string(tail);
    // An empty tail drops the line break too, so the detail doesn't begin with a blank line.
    return fmt::format("{}{}{}", tail, tail.empty() ? "" : "\n", outcome.error().text());
}

std::string chatErrorFrameDetailed(ChatError const& error)
{
    return http::sseFrame("error",
        json::encode(json::Value(json::Object {
            { "code", error.code }, { "detail", error.detail }, { "error", error.message }, { "hint", error.hint } })));
}

} // namespace zelvik::agentchat
