// What OpenCode reports, made safe for events: at most 8000 characters, without secrets.
#pragma once

#include "lib/airuntimeprotocol/execution_request.h"

namespace zelvik::airuntime::opencode {

std::string boundedText(std::string_view);

// These also show paths relative to the request's folders, and other absolute paths as "local path". A delta is one
// piece of a streamed text and keeps the blanks around it.
std::string boundedTextForWorkspace(std::string_view, airuntimeprotocol::ExecutionRequest const&);
std::string boundedDeltaForWorkspace(std::string_view, airuntimeprotocol::ExecutionRequest const&);

} // namespace zelvik::airuntime::opencode
