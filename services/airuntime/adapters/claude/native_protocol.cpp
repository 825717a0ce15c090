#include "services/airuntime/adapters/claude/native_protocol.h"

#include "base/text.h"

namespace zelvik::airuntime::claude {

std::string_view canonicalStatus(std::string_view status)
{
    constexpr std::pair<std::string_view, std::string_view> words[] = {
        { "busy", "running" },
        { "running", "running" },
        { "starting", "running" },
        { "initialized", "running" },
        { "idle", "completed" },
        { "success", "completed" },
        { "completed", "completed" },
        { "error", "failed" },
        { "failed", "failed" },
        { "pending", "waiting" },
        { "waiting", "waiting" },
        { "cancelled", "cancelled" },
        { "interrupted", "cancelled" },
    };
    for (auto const& [word, canonical] : words) {
        if (text::equalsIgnoringCase(text::trim(status), word))
            return canonical;
    }
    return {};
}

bool endsSession(NativeEvent const& event)
{
    return event.Type == "error"
        || (event.Type == "status"
            && text::isOneOf(canonicalStatus(event.Status), { "completed", "failed", "cancelled" }));
}

} // namespace zelvik::airuntime::claude
