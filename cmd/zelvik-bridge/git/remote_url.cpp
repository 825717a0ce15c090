#include "git/remote_url.h"

#include "base/percent.h"
#include "base/text.h"
#include "lib/codebranch/codebranch.h"

namespace zelvik::git {

namespace {

void dropPrefix(std::string_view& text, std::string_view prefix)
{
    if (text.starts_with(prefix))
        text.remove_prefix(prefix.size());
}

void dropSuffix(std::string_view& text, std::string_view suffix)
{
    if (text.ends_with(suffix))
        text.remove_suffix(suffix.size());
}

// What follows the scheme.
std::string_view withoutScheme(std::string_view url)
{
    for (std::string_view const scheme : { "https://", "http://", "ssh://", "git://" })
        dropPrefix(url, scheme);
    return url;
}

// The length of "user@" or "user:password@" in front of the host; 0 if there is none.
std::size_t userInfoLength(std::string_view address)
{
    return address.substr(0, address.find('/')).rfind('@') + 1;
}

} // namespace

bool isCloneableGitURL(std::string_view url)
{
    if (url.size() > 500)
        return false;
    for (std::string_view const prefix : { "https://", "http://", "ssh://", "git://", "git@" }) {
        if (url.starts_with(prefix))
            return url.size() > prefix.size() && text::isAlphanumericOr(url.substr(prefix.size()), "_.@:/~+-");
    }
    return false;
}

std::string repoSlug(std::string_view url)
{
    dropSuffix(url, ".git");
    auto address = withoutScheme(url);
    address.remove_prefix(userInfoLength(address));
    auto const slug = codebranch::hyphenate(address, 80);
    return slug.empty() ? "repo" : slug;
}

std::string gitRemoteHostPath(std::string_view url)
{
    url = text::trim(url);
    dropSuffix(url, "/");
    dropSuffix(url, ".git");
    auto address = withoutScheme(url);
    address.remove_prefix(userInfoLength(address));
    std::string result(address);
    if (auto const colon = result.find(':'); colon != std::string::npos)
        result[colon] = '/';
    return text::toLower(text::trimRight(result, "/"));
}

std::string repoLastSegment(std::string_view url)
{
    url = text::trim(url);
    dropSuffix(url, "/");
    dropSuffix(url, ".git");
    return std::string(url.substr(url.find_last_of("/:\\") + 1));
}

std::string withoutCredentials(std::string_view url)
{
    auto const address = withoutScheme(url);
    auto const scheme = url.substr(0, url.size() - address.size());
    auto const length = userInfoLength(address);
    bool const isHTTP = scheme.starts_with("http");
    if (!isHTTP && address.substr(0, length).find(':') == std::string_view::npos)
        return std::string(url); // "git@" is part of every such address
    return fmt::format("{}{}", scheme, address.substr(length));
}

std::string hostAddress(std::string_view url)
{
    auto const address = withoutCredentials(url);
    return address.substr(0, address.find('/', address.find("//") + 2)) + "/";
}

std::string httpCredentials(std::string_view url)
{
    auto const address = withoutScheme(url);
    auto const userInfo = address.substr(0, userInfoLength(address));
    bool const hasPassword = url.starts_with("http") && userInfo.contains(':');
    return hasPassword ? text::percentDecode(userInfo.substr(0, userInfo.size() - 1)) : "";
}

} // namespace zelvik::git
