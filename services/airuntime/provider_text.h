// Makes text that a coding tool reports safe to store and show. It arrives as it was written, code and links included:
// only values that look like secrets are hidden, and only paths of the turn's workspace and of users' folders are
// shortened, to a relative path or "local path".
#pragma once

#include "lib/airuntimeprotocol/event_envelope.h"
#include "lib/airuntimeprotocol/execution_request.h"

namespace zelvik::airuntime {

enum class TextLimit {
    Characters, // 8000 characters
    Bytes,      // 16000 bytes, without NULs; may cut a character
};

// For labels, questions and the like. Trimmed. Without a workspace, only paths in users' folders are shortened.
std::string sanitizeText(std::string_view, TextLimit = TextLimit::Characters);

// The same, but keeps paths.
std::string sanitizeTextKeepingPaths(std::string_view);

// The same within TextLimit::Bytes, with paths relative to the workspace.
std::string sanitizeTextForWorkspace(std::string_view, airuntimeprotocol::ExecutionRequest const&);

// The files that a permission request would touch, for the user who decides: relative to the workspace, else whole. The
// list is cut after a hundred.
std::vector<std::string> filesForUser(
    std::vector<std::string> const& paths, std::vector<std::string> const& workspaceRoots);

// For plans, summaries, reasons, errors and the output of commands, where everything that may be a secret is hidden.
std::string sanitizeOutput(std::string_view, TextLimit = TextLimit::Bytes);

// For a whole answer: JSON that a program is to read as structured output, anything else as text for the workspace. Cut
// only where an event could not hold it.
std::string sanitizeAnswer(std::string_view, airuntimeprotocol::ExecutionRequest const&);

// The data of "message.completed": the sanitised answer, which is stored and shown, and the answer itself.
airuntimeprotocol::EventData completedAnswer(std::string answer, airuntimeprotocol::ExecutionRequest const&);

// For one streamed piece of an answer. Keeps the white space around it.
std::string sanitizeDeltaForWorkspace(std::string_view, airuntimeprotocol::ExecutionRequest const&);

// For JSON that a model was asked for. Sanitises each text in it and cuts nothing, so that it stays valid.
std::string sanitizeStructuredOutput(json::Raw const&, airuntimeprotocol::ExecutionRequest const&);

} // namespace zelvik::airuntime
