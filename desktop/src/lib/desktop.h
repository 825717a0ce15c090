// The interface to the desktop environment: event loop, windows, menus, tray and global shortcut. UI thread only.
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

    // Tells the user why run() won't be called, and returns when that has been read.
    virtual void show_start_failure(std::string const& reason) = 0;

    // Opens the main window, calls setup_app() and runs the event loop. All windows are hidden when it returns. Returns
    // the exit status, or nullopt if a restart was requested.
    virtual std::optional<int> run(Application&, std::vector<std::string> const& arguments) = 0;
    // Destroys the windows and flushes the web storage. Call after run().
    virtual void close() = 0;

    virtual Result<> set_menu_bar(std::vector<Menu> const&) = 0;
    virtual Result<> set_tray_icon(std::vector<MenuItem> const& menu) = 0;
    virtual Result<> register_shortcut(std::string_view keys) = 0; // system-wide

    // Creates the window, or raises it if one with this label exists.
    virtual void open_window(WindowSettings const&, std::string const& url) = 0;
    // The URL of the window's page; empty if there is no such window.
    virtual std::string page_url(std::string_view label) const = 0;
    // A property of the window or the screens: "title", "inner_size", "theme" and so on.
    virtual json::Value window_state(std::string_view label, std::string_view property) const = 0;
};

} // namespace zelvik
