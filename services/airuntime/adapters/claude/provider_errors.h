// Reduces the failures of Claude Code to fixed codes and sentences, so that no text of the tool reaches the user.
#pragma once

#include "base/result.h"

namespace zelvik::airuntime::claude {

// One of the known codes, or "provider".
std::string safeCode(std::string_view code);

// The sentence for a code.
std::string sanitizeProviderError(std::string_view code);

// For a failed call to the helper or to a resolver. An ended context keeps its error.
Error sanitizeError(Error const&);

template <class T>
Result<T> sanitized(Result<T> result)
{
    if (!result)
        return fail(sanitizeError(result.error()));
    return result;
}

} // namespace zelvik::airuntime::claude
