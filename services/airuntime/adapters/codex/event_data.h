// Translates what Codex reports about a turn into the data of runtime events, without secrets and local paths.
#pragma once

#include "lib/airuntimeprotocol/event_envelope.h"
#include "services/airuntime/adapters/codex/protocol.h"
#include "services/airuntime/provider_text.h"

namespace zelvik::airuntime::codex {

inline std::string sanitize(std::string_view text)
{
    return sanitizeText(text, TextLimit::Bytes);
}

// Empty for an item that is no tool call.
std::string canonicalToolName(Item const&);

airuntimeprotocol::ToolEvent toolEvent(Item const&, std::string name, bool completed);

// Every path that a "fileChange" item changes, as Codex names it, with the new path of a moved file.
std::vector<std::string> changedPaths(Item const&);

// A command is a text or a list of texts; empty for anything else. Not redacted.
std::string commandText(json::Value const& command);

std::string planText(PlanUpdate const&);
airuntimeprotocol::UsageEvent usageOf(TokenUsage const&);

} // namespace zelvik::airuntime::codex
