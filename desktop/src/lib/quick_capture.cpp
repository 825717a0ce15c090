#include "lib/quick_capture.h"

#include "common/access_list.h"

namespace zelvik {

// The capture page on the main window's origin, which may be the development server. Falls back to the app's own if the
// main window shows a foreign page.
static std::string capture_url(std::string const& main_page)
{
    if (!is_own_page(main_page))
        return std::string(QUICK_CAPTURE_WINDOW.url);
    auto const host = main_page.find("://") + 3;
    return main_page.substr(0, main_page.find_first_of("/?#", host)) + "/capture";
}

void open_quick_capture_window(Desktop& desktop)
{
    desktop.open_window(QUICK_CAPTURE_WINDOW, capture_url(desktop.page_url(MAIN_WINDOW.label)));
}

} // namespace zelvik
