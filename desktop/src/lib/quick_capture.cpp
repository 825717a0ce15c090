#include "lib/quick_capture.h"

#include "common/access_list.h"

namespace zelvik {

// The capture page of the site that the main window shows, which may be the development server's. A page of somebody
// else's has no capture page.
static std::string capture_address(std::string const& main_page)
{
    if (!check_access({ MAIN_WINDOW.label, main_page }, "plugin:window|title"))
        return std::string(QUICK_CAPTURE_WINDOW.url);
    auto const host = main_page.find("://") + 3;
    return main_page.substr(0, main_page.find_first_of("/?#", host)) + "/capture";
}

void open_quick_capture_window(Desktop& desktop)
{
    desktop.open_window(QUICK_CAPTURE_WINDOW, capture_address(desktop.page_address(MAIN_WINDOW.label)));
}

} // namespace zelvik
