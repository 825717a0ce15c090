// The menu definitions. The window layer builds the menus; Application::handle_menu_event() handles their events.
#pragma once

#include <string_view>
#include <vector>

namespace zelvik {

struct MenuItem {
    // Standard items, which the window layer handles itself.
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

    std::string_view id; // passed to handle_menu_event(); empty for standard items
    std::string_view label;
    std::string_view shortcut; // "Ctrl+N"
    Standard standard = Standard::None;
};

struct Menu {
    std::string_view label;
    std::vector<MenuItem> items;
};

// An MSIX install gets no "Check for updates" item.
std::vector<Menu> menu_bar(bool is_msix);
std::vector<MenuItem> tray_menu(bool is_msix);

inline constexpr std::string_view QUICK_CAPTURE_SHORTCUT = "Ctrl+Shift+N"; // system-wide

} // namespace zelvik
