#include "lib/web/url.h"

#include "base/percent.h"
#include "base/text.h"

#include <algorithm>

namespace zelvik {

namespace {

bool isLetter(char c)
{
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

bool isDigit(char c)
{
    return c >= '0' && c <= '9';
}

std::unexpected<Error> malformed(std::string_view reason)
{
    return fail(Error(std::string(reason), Cause::Syntax));
}

// Removes and returns the text before the first of the given characters, or all of it.
std::string_view takeUntil(std::string_view& text, std::string_view characters)
{
    auto const taken = text.substr(0, text.find_first_of(characters));
    text.remove_prefix(taken.size());
    return taken;
}

// Extracts the host from "user@host:port".
Result<std::string> hostOf(std::string_view authority)
{
    if (authority.find_first_of(" \"<>\\^`{|}") != std::string_view::npos)
        return malformed("invalid character in host name");
    authority.remove_prefix(authority.rfind('@') + 1); // npos + 1 is 0
    std::string_view host;
    if (authority.starts_with('[')) {
        auto const end = authority.find(']');
        if (end == std::string_view::npos)
            return malformed("missing ']' in host");
        host = authority.substr(1, end - 1);
        authority.remove_prefix(end + 1);
    } else {
        host = takeUntil(authority, ":");
    }
    bool const isPort = authority.starts_with(':') && std::ranges::all_of(authority.substr(1), isDigit);
    if (!authority.empty() && !isPort)
        return malformed("invalid port after host");
    return std::string(host);
}

} // namespace

Result<URL> URL::parse(std::string_view text)
{
    if (std::ranges::any_of(text, [](unsigned char c) { return c < 0x20 || c == 0x7F; }))
        return malformed("invalid control character in URL");
    text = text.substr(0, text.find('#'));

    URL url;
    auto rest = text;
    auto const beforeColon = takeUntil(rest, ":/?");
    if (rest.starts_with(':')) {
        auto const isPart = [](char c) { return isLetter(c) || isDigit(c) || c == '+' || c == '-' || c == '.'; };
        if (beforeColon.empty() || !isLetter(beforeColon[0]) || !std::ranges::all_of(beforeColon, isPart))
            return malformed("missing protocol scheme");
        url.scheme = text::toLower(beforeColon);
        text = rest.substr(1);
    }
    if (text.starts_with("//")) {
        text.remove_prefix(2);
        auto const authority = takeUntil(text, "/?");
        url.hasUser = authority.contains('@');
        url.host = TRY(hostOf(authority));
    }
    url.path = takeUntil(text, "?");
    url.query = text.substr(std::min<std::size_t>(1, text.size()));
    return url;
}

std::string URL::queryValue(std::string_view key) const
{
    return text::queryValue(query, key);
}

} // namespace zelvik
