// What the application builds around its windows, and asks of them. Everything here belongs to the window's thread.
#pragma once

#include "base/json.h"
#include "common/app_configuration.h"
#include "lib/menus.h"

#include <optional>
#include <string>
#include <vector>

namespace zelvik {

class Application;

class Desktop {
public:
    virtual ~Desktop() = default;

    // Opens the main window, calls the application's setup_app(), and hands it its events until the program is to end.
    // No window can be seen when this returns. Gives the exit status; nothing when the program is to start anew.
    virtual std::optional<int> run(Application&, std::vector<std::string> const& arguments) = 0;
    // Lets go of the windows, after run(). The pages' storage is whole then.
    virtual void close() = 0;

    virtual Result<> set_menu_bar(std::vector<Menu> const&) = 0;
    virtual Result<> set_tray_icon(std::vector<MenuItem> const& menu) = 0;
    virtual Result<> register_shortcut(std::string_view keys) = 0; // works while other programs are in front

    // Creates the window, or brings it forward when there is one of its label.
    virtual void open_window(WindowSettings const&, std::string const& address) = 0;
    // Of the page that the window shows; empty when there is no such window.
    virtual std::string page_address(std::string_view label) const = 0;
    // What a page may know of its window and the screens: "title", "inner_size", "theme" and so on.
    virtual json::Value window_state(std::string_view label, std::string_view question) const = 0;
};

} // namespace zelvik
