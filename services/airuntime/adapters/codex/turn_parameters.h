// What a thread and a turn are started with.
#pragma once

#include "lib/airuntimeprotocol/execution_request.h"

namespace zelvik::airuntime::codex {

struct ResolvedAttachment {
    std::string Type; // only "localImage" is supported
    std::string Path; // as Codex sees it
};

using AttachmentResolver
    = std::function<Result<ResolvedAttachment>(Context const&, airuntimeprotocol::AttachmentRef const&)>;

// `settings` override Codex's configuration for this thread.
json::Object threadParams(
    airuntimeprotocol::ExecutionRequest const&, std::string const& defaultFolder, json::Object settings);

// Resolves the request's attachments. The resolver may be empty when there are none.
Result<json::Object> turnParams(
    Context const&, airuntimeprotocol::ExecutionRequest const&, std::string threadId, AttachmentResolver const&);

json::Object textInput(std::string text);

} // namespace zelvik::airuntime::codex
