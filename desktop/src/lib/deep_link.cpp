#include "lib/deep_link.h"

#include "base/text.h"
#include "common/app_configuration.h"

#include <algorithm>
#include <re2/re2.h>

namespace zelvik {

constexpr std::string_view MAGIC_LOGIN = "zelvik://magic-login?";

// Lower-cases the scheme and percent-encodes invalid characters. Returns nullopt unless the text is an absolute URL.
static std::optional<std::string> normalized_url(std::string_view text)
{
    text = text::trim(text);
    auto const colon = text.find(':');
    auto const scheme = text::toLower(text.substr(0, colon));
    auto const is_letter = [](char c) { return c >= 'a' && c <= 'z'; };
    auto const is_scheme_char
        = [&](char c) { return is_letter(c) || (c >= '0' && c <= '9') || c == '+' || c == '-' || c == '.'; };
    if (colon == std::string_view::npos || scheme.empty() || !is_letter(scheme.front())
        || !std::ranges::all_of(scheme, is_scheme_char))
        return std::nullopt;

    std::string url = scheme;
    for (unsigned char const c : text.substr(colon)) {
        if (c > ' ' && c < 0x7f)
            url += char(c);
        else if (c != '\t' && c != '\n' && c != '\r')
            url += fmt::format("%{:02X}", c);
    }
    return url;
}

static bool has_our_scheme(std::string_view url)
{
    return url.starts_with(DEEP_LINK_SCHEME) && url.substr(DEEP_LINK_SCHEME.size()).starts_with(':');
}

// Scheme, host and path.
static std::string loggable(std::string_view url)
{
    static RE2 const user_info("^([^/]+://)[^/]*@");
    std::string shown(url.substr(0, url.find_first_of("?#")));
    RE2::Replace(&shown, user_info, R"(\1)");
    return shown;
}

void PendingDeepLink::on_second_instance(std::vector<std::string> const& arguments)
{
    if (arguments.size() == 2) {
        if (auto const url = normalized_url(arguments[1]); url && has_our_scheme(*url))
            on_deep_link_urls({ *url });
    }
    auto const sign_in
        = std::ranges::find_if(arguments, [](auto const& argument) { return argument.starts_with(MAGIC_LOGIN); });
    if (sign_in != arguments.end())
        handle_deep_link(*sign_in);
    else
        window_.show_main_window();
}

void PendingDeepLink::on_deep_link_urls(std::vector<std::string> const& urls)
{
    std::vector<std::string> normalized;
    for (auto const& text : urls) {
        auto url = normalized_url(text);
        if (!url)
            return;
        normalized.push_back(*std::move(url));
    }
    for (auto const& url : normalized) {
        log_("[deep-link] {}", loggable(url));
        handle_deep_link(url);
    }
}

void PendingDeepLink::handle_deep_link(std::string const& url)
{
    {
        std::lock_guard const lock(pending_lock_);
        pending_ = url;
    }
    window_.emit("deep-link", url);
    window_.show_main_window();
}

std::optional<std::string> PendingDeepLink::take_pending_deep_link()
{
    std::lock_guard const lock(pending_lock_);
    return std::exchange(pending_, std::nullopt);
}

} // namespace zelvik
