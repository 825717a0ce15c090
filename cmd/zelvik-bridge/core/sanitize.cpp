#include "core/sanitize.h"

#include "base/text.h"

#include <re2/re2.h>

namespace zelvik {

// The patterns are compiled on first use, to keep start-up fast. They match bytes, so that invalid UTF-8 inside a
// secret doesn't end the match early.

void redactSecrets(std::string& text)
{
    // For names like OPENAI_API_KEY, which plainName misses because "_" is not a word boundary.
    static RE2 const compoundName(
        R"re((?i)\b([a-z0-9][a-z0-9_-]*)re"
        R"re((?:[_-]key(?:[_-]id)?|[_-]token|[_-]secret|[_-]password|[_-]credentials?|[_-]pat)))re"
        R"re(\s*[:=]\s*[^\s,;]+)re",
        RE2::Latin1);
    static RE2 const plainName(R"re((?i)\b(api[_-]?key|token|secret|password)\s*[:=]\s*[^\s,;]+)re", RE2::Latin1);
    for (auto const* name : { &compoundName, &plainName })
        RE2::GlobalReplace(&text, *name, R"(\1=[redacted])");
}

void hideLocalPaths(std::string& text)
{
    static RE2 const windowsPath(R"re((?i)\b[a-z]:[\\/][^\s"'<>]+)re", RE2::Latin1);
    // Includes the preceding character, to distinguish a path from the middle of a URL.
    static RE2 const unixPath(R"re((^|[\s("'=])/(?:[^/\s"'<>]+/)*[^/\s"'<>]*)re", RE2::Latin1);
    RE2::GlobalReplace(&text, windowsPath, "local path");
    RE2::GlobalReplace(&text, unixPath, R"(\1local path)");
}

std::string sanitizeManagedDiagnostic(std::string_view text)
{
    std::string safe(text);
    redactSecrets(safe);
    hideLocalPaths(safe);
    std::erase(safe, '\0');

    constexpr std::size_t limit = 1000;
    auto const trimmed = text::trim(safe);
    if (trimmed.size() <= limit)
        return std::string(trimmed);
    return std::string(text::firstBytes(trimmed, limit)) + "...";
}

} // namespace zelvik
