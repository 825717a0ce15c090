// The forms that ids and fingerprints must have. For the validators of this library.
#pragma once

#include "base/text.h"

namespace zelvik::airuntimeprotocol {

// The id of a model control or of one of its options.
inline bool isControlSafe(std::string_view id)
{
    return !id.empty() && id.size() <= 96 && text::isAlphanumericOr(id, "-._");
}

inline bool isOpaqueId(std::string_view id)
{
    return !id.empty() && id.size() <= 200 && text::isAlphanumericOr(id, "._:-");
}

inline bool isFingerprint(std::string_view value)
{
    return value.size() == 64 && value.find_first_not_of("0123456789abcdef") == std::string_view::npos;
}

template <class... Texts>
bool anyBlank(Texts const&... texts)
{
    return (text::isBlank(texts) || ...);
}

} // namespace zelvik::airuntimeprotocol
