#include "lib/web/web_guard.h"

#include "base/text.h"
#include "lib/web/url.h"

#include <algorithm>
#include <arpa/inet.h>
#include <array>
#include <optional>

namespace zelvik {

namespace {

constexpr std::string_view refusedHosts[] = {
    "localhost",
    "metadata.google.internal", // serves the credentials of cloud virtual machines
};

// The loopback, private, shared (carrier-grade NAT), link-local and unspecified ranges.
struct Range {
    char const* first;
    int bits;
};
constexpr Range refusedRanges[] = {
    { "127.0.0.0", 8 },
    { "10.0.0.0", 8 },
    { "172.16.0.0", 12 },
    { "192.168.0.0", 16 },
    { "100.64.0.0", 10 },
    { "169.254.0.0", 16 },
    { "224.0.0.0", 24 },
    { "0.0.0.0", 8 },
    { "::1", 128 },
    { "fc00::", 7 },
    { "fe80::", 10 },
    { "ff02::", 16 },
    { "::", 128 },
};

using Bytes = std::basic_string<unsigned char>;

// Four or sixteen bytes; empty if invalid. A mapped address ("::ffff:10.0.0.1") is returned as IPv4.
Bytes addressBytes(std::string const& text)
{
    static Bytes const mapped = Bytes(10, 0) + Bytes(2, 0xFF);
    std::array<unsigned char, 16> bytes;
    if (inet_pton(AF_INET, text.c_str(), bytes.data()) == 1)
        return { bytes.data(), 4 };
    // A link-local address may have a zone after a percent sign.
    if (inet_pton(AF_INET6, text.substr(0, text.find('%')).c_str(), bytes.data()) != 1)
        return {};
    Bytes const whole(bytes.data(), bytes.size());
    return whole.starts_with(mapped) ? whole.substr(mapped.size()) : whole;
}

bool contains(Range const& range, Bytes const& address)
{
    auto const first = addressBytes(range.first);
    if (first.size() != address.size())
        return false;
    auto const whole = range.bits / 8;
    auto const rest = range.bits % 8;
    return first.substr(0, whole) == address.substr(0, whole)
        && (rest == 0 || (first[whole] ^ address[whole]) >> (8 - rest) == 0);
}

bool isRefused(Bytes const& address)
{
    // A NAT64 gateway forwards these to the IPv4 address in their last four bytes.
    if (contains({ "64:ff9b::", 96 }, address))
        return isRefused(address.substr(12));
    return std::ranges::any_of(refusedRanges, [&](Range const& range) { return contains(range, address); });
}

} // namespace

Result<> WebURLSafe(std::string const& text)
{
    auto const url = TRY(within("invalid URL", URL::parse(text)));
    if (url.scheme != "http" && url.scheme != "https")
        return fail("only http and https URLs are allowed");
    if (url.host.empty())
        return fail("URL must include a hostname");
    if (std::ranges::count(refusedHosts, text::toLower(url.host)) > 0)
        return fail("requests to {} are not allowed", url.host);
    return {};
}

Result<> WebAddressSafe(std::string const& address)
{
    auto const bytes = addressBytes(address);
    if (!bytes.empty() && !isRefused(bytes))
        return {};
    char text[INET_ADDRSTRLEN] = "";
    bool const isIPv4 = bytes.size() == 4 && inet_ntop(AF_INET, bytes.data(), text, sizeof text);
    return fail("requests to private/internal address {} are not allowed", isIPv4 ? text : address);
}

bool isLoopbackHost(std::string const& host)
{
    auto const address = addressBytes(host);
    return text::equalsIgnoringCase(host, "localhost") || contains({ "127.0.0.0", 8 }, address)
        || contains({ "::1", 128 }, address);
}

} // namespace zelvik
