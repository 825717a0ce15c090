// What stands in the menus. The window layer draws them; Application::handle_menu_event() acts.
#pragma once

#include <string_view>
#include <vector>

namespace zelvik {

struct MenuItem {
    // What the window layer does by itself, without telling anybody.
    enum class Standard {
        None,
        Separator,
        Undo,
        Redo,
        Cut,
        Copy,
        Paste,
        SelectAll,
        ToggleFullScreen,
        Minimize,
        Close,
        Quit,
        About,
    };

    std::string_view id; // told when the item is chosen; empty for a standard one
    std::string_view label;
    std::string_view shortcut; // "Ctrl+N"
    Standard standard = Standard::None;
};

struct Menu {
    std::string_view label;
    std::vector<MenuItem> items;
};

// An installation that the system updates is offered no updates.
std::vector<Menu> menu_bar(bool is_msix);
std::vector<MenuItem> tray_menu(bool is_msix);

inline constexpr std::string_view QUICK_CAPTURE_SHORTCUT = "Ctrl+Shift+N"; // also while other programs are in front

} // namespace zelvik
