// A fake Desktop that records its calls.
#pragma once

#include "lib/desktop.h"

#include <fmt/ranges.h>

namespace zelvik::testing {

// Adds a line to `calls` for each start failure, menu, tray icon, shortcut and opened window, in
// the order they come, so a test can compare the whole sequence. run() and close() leave no trace,
// and run() returns 0 at once without an event loop.
class TestDesktop final : public Desktop {
public:
    std::vector<std::string> calls; // "menu File: New document, -, …", "open quick-capture zelvik-app://…"
    // A test can change this to act as if the main window showed another page.
    std::string main_page = "zelvik-app://localhost/";
    // Both results start out as success. Set an error to make the matching call fail; the call is
    // recorded all the same.
    Result<> tray_icon;
    Result<> shortcut;

    void show_start_failure(std::string const& reason) override { calls.push_back("start failure: " + reason); }
    std::optional<int> run(Application&, std::vector<std::string> const&) override { return 0; }
    void close() override { }
    Result<> set_menu_bar(std::vector<Menu> const& menus) override
    {
        for (auto const& menu : menus)
            calls.push_back(fmt::format("menu {}: {}", menu.label, describe(menu.items)));
        return {};
    }
    Result<> set_tray_icon(std::vector<MenuItem> const& items) override
    {
        calls.push_back("tray: " + describe(items));
        return tray_icon;
    }
    Result<> register_shortcut(std::string_view keys) override
    {
        calls.push_back(fmt::format("shortcut {}", keys));
        return shortcut;
    }
    void open_window(WindowSettings const& settings, std::string const& url) override
    {
        calls.push_back(fmt::format("open {} {}", settings.label, url));
    }
    // Only the main window has a page; other labels get an empty address.
    std::string page_url(std::string_view label) const override { return label == "main" ? main_page : ""; }
    json::Value window_state(std::string_view label, std::string_view property) const override
    {
        // Echoes the question, as in "width of main", to show which property was asked for.
        return fmt::format("{} of {}", property, label);
    }

private:
    static std::string describe(std::vector<MenuItem> const& items)
    {
        std::vector<std::string_view> labels;
        for (auto const& item : items)
            labels.push_back(item.label.empty() ? "-" : item.label);
        // Gives "New document, -, Quit" for two items with an unlabelled one between them.
        return fmt::format("{}", fmt::join(labels, ", "));
    }
};

} // namespace zelvik::testing
