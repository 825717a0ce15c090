// Makes text that a coding tool reports safe to store and show: without secrets, with paths relative to the turn's
// workspace or as "local path", and bounded.
#pragma once

#include "lib/airuntimeprotocol/event_envelope.h"
#include "lib/airuntimeprotocol/execution_request.h"

namespace zelvik::airuntime {

enum class TextLimit {
    Characters, // 8000 characters
    Bytes,      // 16000 bytes, without NULs; may cut a character
};

// For labels, summaries, questions and everything else outside an answer. Trimmed; every absolute path is "local path".
std::string sanitizeText(std::string_view, TextLimit = TextLimit::Characters);

// The same, but keeps paths.
std::string sanitizeTextKeepingPaths(std::string_view, TextLimit = TextLimit::Characters);

// The same, with paths relative to the workspace.
std::string sanitizeTextForWorkspace(
    std::string_view, airuntimeprotocol::ExecutionRequest const&, TextLimit = TextLimit::Characters);

// For a whole answer: JSON that a program is to read as structured output, anything else as text for the workspace.
std::string sanitizeAnswer(
    std::string_view, airuntimeprotocol::ExecutionRequest const&, TextLimit = TextLimit::Characters);

// The data of "message.completed": the sanitised answer, which is stored and shown, and the answer itself.
airuntimeprotocol::EventData completedAnswer(
    std::string answer, airuntimeprotocol::ExecutionRequest const&, TextLimit = TextLimit::Characters);

// For one streamed piece of an answer. Keeps the white space around it.
std::string sanitizeDeltaForWorkspace(
    std::string_view, airuntimeprotocol::ExecutionRequest const&, TextLimit = TextLimit::Characters);

// For JSON that a model was asked for. Sanitises each text in it and cuts nothing, so that it stays valid. Of the paths
// outside the workspace it hides only those in users' folders.
std::string sanitizeStructuredOutput(json::Raw const&, airuntimeprotocol::ExecutionRequest const&);

} // namespace zelvik::airuntime
