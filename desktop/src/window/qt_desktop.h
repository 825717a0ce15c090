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
    QtDesktop(int& argument_count, char** arguments);
    ~QtDesktop() override;

    ShellWindow& windows() { return windows_; }

    std::optional<int> run(Application&, std::vector<std::string> const& arguments) override;
    void close() override;
    Result<> set_menu_bar(std::vector<Menu> const&) override;
    Result<> set_tray_icon(std::vector<MenuItem> const& menu) override;
    Result<> register_shortcut(std::string_view keys) override;
    void open_window(WindowSettings const&, std::string const& url) override;
    std::string page_url(std::string_view label) const override;
    json::Value window_state(std::string_view label, std::string_view property) const override;

private:
    int& argument_count_;
    char** const arguments_;
    ShellWindows windows_;

    // Created by run() and destroyed by close(); each depends on those before it.
    Application* application_ = nullptr;
    std::unique_ptr<QApplication> qt_;
    std::unique_ptr<QWebEngineProfile> profile_;
    std::unique_ptr<QMenu> tray_menu_;
    std::unique_ptr<QSystemTrayIcon> tray_icon_;
    std::unique_ptr<GlobalShortcut> shortcut_;
};

} // namespace zelvik
