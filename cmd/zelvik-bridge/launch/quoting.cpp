#include "launch/quoting.h"

#include "base/text.h"

namespace zelvik::launch {

std::string posixQuote(std::string_view text)
{
    return "'" + text::replaceAll(std::string(text), "'", R"('\'')") + "'";
}

std::string powershellQuote(std::string_view text)
{
    std::string quoted(text);
    // PowerShell also accepts the typographic quotes U+2018 to U+201B as the end of a text.
    for (char const* quote : { "'", "‘", "’", "‚", "‛" })
        quoted = text::replaceAll(std::move(quoted), quote, std::string(quote) + quote);
    return "'" + quoted + "'";
}

} // namespace zelvik::launch
