// The schema versions that the runtime records carry. Each has exactly one valid value.
#pragma once

#include <cstdint>

namespace zelvik::airuntimeprotocol {

inline constexpr std::int64_t SchemaVersion = 1;        // execution requests, event envelopes, provider instances
inline constexpr std::int64_t AgenticSchemaVersion = 1; // agentic capabilities and payloads

} // namespace zelvik::airuntimeprotocol
