// Converts the body of a wiki document to Markdown for a model, which would otherwise read several times as much JSON.
#pragma once

#include <string>
#include <string_view>

namespace zelvik {

// A body that is no TipTap document is returned as it is.
std::string bodyToMarkdown(std::string_view body);

} // namespace zelvik
