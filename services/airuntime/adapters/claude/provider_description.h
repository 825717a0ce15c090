// How Claude Code describes itself to the runtime.
#pragma once

#include "services/airuntime/adapters/claude/claude_adapter.h"

namespace zelvik::airuntime::claude {

inline constexpr std::string_view helperProtocolVersion = "1";
inline constexpr ErrorKind errProtocolIncompatible { "Claude helper protocol is incompatible" };

// Without health and models; a request is validated against its capabilities.
airuntimeprotocol::ProviderInstance baseInstance(Config const&);

// The same with what the helper reported, or unavailable when it didn't.
airuntimeprotocol::ProviderInstance describeInstance(Config const&, Result<HelperInfo> const&, Time now);

} // namespace zelvik::airuntime::claude
