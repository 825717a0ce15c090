#include "lib/menus.h"

namespace zelvik {

using enum MenuItem::Standard;

constexpr MenuItem separator { .standard = Separator };
constexpr MenuItem quit { .label = "Quit Zelvik", .standard = Quit };

std::vector<Menu> menu_bar(bool is_msix)
{
    std::vector<MenuItem> help;
    if (!is_msix)
        help = { { "help_check_updates", "Check for updates..." }, separator };
    help.insert(help.end(),
        { { "help_open_diagnostics", "Open diagnostics folder" }, separator,
            { .label = "About Zelvik", .standard = About } });

    return {
        { "File", { { "file_new_doc", "New document", "Ctrl+N" }, separator, quit } },
        { "Edit",
            {
                { .label = "Undo", .shortcut = "Ctrl+Z", .standard = Undo },
                { .label = "Redo", .shortcut = "Ctrl+Shift+Z", .standard = Redo },
                separator,
                { .label = "Cut", .shortcut = "Ctrl+X", .standard = Cut },
                { .label = "Copy", .shortcut = "Ctrl+C", .standard = Copy },
                { .label = "Paste", .shortcut = "Ctrl+V", .standard = Paste },
                { .label = "Select All", .shortcut = "Ctrl+A", .standard = SelectAll },
            } },
        { "View",
            {
                { .label = "Toggle Full Screen", .shortcut = "F11", .standard = ToggleFullScreen },
                separator,
                { .label = "Minimize", .standard = Minimize },
                { .label = "Close", .standard = Close },
            } },
        { "History",
            {
                { "history_back", "Back", "Alt+Left" },
                { "history_forward", "Forward", "Alt+Right" },
                separator,
                { "history_reload", "Reload", "Ctrl+R" },
            } },
        { "Help", help },
    };
}

std::vector<MenuItem> tray_menu(bool is_msix)
{
    std::vector<MenuItem> items {
        { "tray_show", "Show Zelvik" },
        { "tray_quick_capture", "Quick capture", QUICK_CAPTURE_SHORTCUT },
        { "tray_sync", "Sync now" },
    };
    if (!is_msix)
        items.push_back({ "tray_check_updates", "Check for updates..." });
    items.insert(items.end(), { separator, quit });
    return items;
}

} // namespace zelvik
