#include "common/access_list.h"

#include "common/app_configuration.h"

#include <algorithm>
#include <re2/re2.h>

namespace zelvik {
namespace {

// Sorted. A page can query its window but not move, resize, close or create one.
constexpr std::string_view GRANTED_COMMANDS[] = {
    "plugin:app|identifier",
    "plugin:app|name",
    "plugin:app|version",
    "plugin:event|emit",
    "plugin:event|listen",
    "plugin:event|unlisten",
    "plugin:notification|is_permission_granted",
    "plugin:notification|notify",
    "plugin:notification|request_permission",
    "plugin:process|exit",
    "plugin:process|restart",
    "plugin:shell|execute",
    "plugin:shell|kill",
    "plugin:shell|open",
    "plugin:shell|spawn",
    "plugin:shell|stdin_write",
    "plugin:window|available_monitors",
    "plugin:window|current_monitor",
    "plugin:window|cursor_position",
    "plugin:window|inner_position",
    "plugin:window|inner_size",
    "plugin:window|is_focused",
    "plugin:window|is_fullscreen",
    "plugin:window|is_maximized",
    "plugin:window|is_minimized",
    "plugin:window|is_visible",
    "plugin:window|outer_position",
    "plugin:window|outer_size",
    "plugin:window|primary_monitor",
    "plugin:window|scale_factor",
    "plugin:window|theme",
    "plugin:window|title",
};

// Matches the whole host and port, so not "http://localhost:3001.example/" or "http://localhost:3001@example/".
bool is_on_development_server(std::string_view url)
{
    if (!SHOWS_DEVELOPMENT_PAGES || !url.starts_with(DEVELOPMENT_SERVER))
        return false;
    url.remove_prefix(DEVELOPMENT_SERVER.size());
    return url.empty() || url.starts_with('/') || url.starts_with('?') || url.starts_with('#');
}

} // namespace

bool is_own_page(std::string_view url)
{
    auto const scheme = url.substr(0, url.find(':'));
    return scheme == APP_SCHEME || is_on_development_server(url);
}

Result<> check_access(Caller const& caller, std::string_view command)
{
    bool const own_window = caller.window == MAIN_WINDOW.label || caller.window == QUICK_CAPTURE_LABEL;
    bool const granted = !command.starts_with("plugin:") || std::ranges::binary_search(GRANTED_COMMANDS, command);
    if (!own_window || !is_own_page(caller.url) || !granted)
        return fail("Command {} not allowed by ACL", command);
    return {};
}

bool may_open_externally(std::string_view target)
{
    static RE2 const pattern(R"(^((mailto:[\pL\pM\pN_]+)|(tel:[\pL\pM\pN_]+)|(https?://[\pL\pM\pN_]+)).+)");
    return RE2::PartialMatch({ target.data(), target.size() }, pattern);
}

} // namespace zelvik
