// The schema versions that the runtime records carry. Each has exactly one valid value.
#pragma once

#include "base/result.h"

#include <cstdint>

namespace zelvik::airuntimeprotocol {

inline constexpr std::int64_t SchemaVersion = 1;        // execution requests, event envelopes, provider instances
inline constexpr std::int64_t AgenticSchemaVersion = 1; // agentic capabilities and payloads

inline Result<> validateSchemaVersion(std::int64_t version)
{
    if (version != SchemaVersion)
        return fail("unsupported schema version {}", version);
    return {};
}

inline Result<> validateAgenticSchemaVersion(std::int64_t version)
{
    if (version != AgenticSchemaVersion)
        return fail("unsupported agentic schema version {}", version);
    return {};
}

} // namespace zelvik::airuntimeprotocol
