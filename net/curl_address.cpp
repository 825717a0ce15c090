#include "net/curl_address.h"

#include "base/crypto.h"
#include "base/text.h"

namespace zelvik::http {

CurlAddress::CurlAddress(Curl const& curl)
    : curl_(curl)
    , parts_(curl.url(), curl.url_cleanup)
{
}

Result<> CurlAddress::resolve(std::string const& reference)
{
    constexpr unsigned lenient = CURLU_URLENCODE | CURLU_ALLOW_SPACE | CURLU_NON_SUPPORT_SCHEME;
    bool const containsNul = reference.find('\0') != std::string::npos;
    if (containsNul || set(CURLUPART_URL, reference.c_str(), lenient) != CURLUE_OK)
        return fail(Error("the URL is not well formed", Cause::Syntax));
    auto const scheme = part(CURLUPART_SCHEME);
    if (scheme != "http" && scheme != "https")
        return fail("only http and https URLs are allowed");
    auto const credentials = part(CURLUPART_USER, CURLU_URLDECODE) + ":" + part(CURLUPART_PASSWORD, CURLU_URLDECODE);
    authorization_ = credentials == ":" ? "" : "Basic " + crypto::base64(credentials);
    for (auto const unsent : { CURLUPART_USER, CURLUPART_PASSWORD, CURLUPART_FRAGMENT })
        set(unsent, nullptr);
    return {};
}

std::string CurlAddress::text() const
{
    return part(CURLUPART_URL);
}

std::string CurlAddress::host() const
{
    auto const host = part(CURLUPART_HOST, CURLU_PUNYCODE);
    return host.starts_with('[') ? host.substr(1, host.size() - 2) : host;
}

std::string CurlAddress::port() const
{
    return part(CURLUPART_PORT, CURLU_DEFAULT_PORT);
}

std::string CurlAddress::origin() const
{
    return text::toLower(part(CURLUPART_SCHEME) + "://" + host() + ":" + port());
}

CURLUcode CurlAddress::set(CURLUPart part, char const* value, unsigned flags)
{
    return curl_.url_set(parts_.get(), part, value, flags);
}

std::string CurlAddress::part(CURLUPart part, unsigned flags) const
{
    char* value = nullptr;
    if (curl_.url_get(parts_.get(), part, &value, flags) != CURLUE_OK)
        return {};
    std::string text = value;
    curl_.free(value);
    return text;
}

} // namespace zelvik::http
