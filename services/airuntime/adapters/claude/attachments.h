// Turns the attachments of a request into data that Claude Code takes.
#pragma once

#include "services/airuntime/adapters/claude/claude_adapter.h"

namespace zelvik::airuntime::claude {

Result<std::vector<ResolvedAttachment>> resolveAttachments(
    Context const&, std::vector<airuntimeprotocol::AttachmentRef> const&, AttachmentResolver const&);

} // namespace zelvik::airuntime::claude
