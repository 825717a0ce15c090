// The Qt implementation of Desktop: event loop, windows, menus and tray.
#pragma once

#include "lib/desktop.h"
#include "window/shell_windows.h"

class QApplication;
class QMenu;
class QSystemTrayIcon;
class QWebEngineProfile;

namespace zelvik {

class GlobalShortcut;

class QtDesktop final : public Desktop {
public:
    QtDesktop();
    ~QtDesktop() override;

    ShellWindow& windows() { return windows_; }

    void show_start_failure(std::string const& reason) override;
    std::optional<int> run(Application&, std::vector<std::string> const& arguments) override;
    void close() override;
    Result<> set_menu_bar(std::vector<Menu> const&) override;
    Result<> set_tray_icon(std::vector<MenuItem> const& menu) override;
    Result<> register_shortcut(std::string_view keys) override;
    void open_window(WindowSettings const&, std::string const& url) override;
    std::string page_url(std::string_view label) const override;
    json::Value window_state(std::string_view label, std::string_view property) const override;

private:
    void open_main_window();
    void add_menu_bar();

    ShellWindows windows_ { [this] { open_main_window(); } };

    // The command line, which Qt refers to as long as it runs.
    std::vector<std::string> arguments_;
    std::vector<char*> argument_pointers_;
    int argument_count_ = 0;

    // Created by run() and destroyed by close(); each depends on those before it.
    Application* application_ = nullptr;
    std::unique_ptr<QApplication> qt_;
    std::unique_ptr<QWebEngineProfile> profile_;
    std::vector<Menu> menu_bar_; // of the main window
    std::unique_ptr<QMenu> tray_menu_;
    std::unique_ptr<QSystemTrayIcon> tray_icon_;
    std::unique_ptr<GlobalShortcut> shortcut_;
};

} // namespace zelvik
