// The shell's windows, as its rules and commands see them.
#pragma once

#include "common/shell_window.h"
#include "window/window_thread.h"

#include <QPointer>
#include <map>

class QDialog;
class QWidget;

namespace zelvik {

class PageWindow;

// Made on the window's thread. Its functions may be called for as long as the process lives, also when no window does.
class ShellWindows final : public ShellWindow {
public:
    void emit(std::string event, json::Value payload) override;
    void bring_forward(std::string label) override;
    void reload(std::string label) override;
    void forget_loaded_files() override;
    void run_script(std::string label, std::string script) override;
    void notify(std::string title, std::string text) override;
    void exit(int status) override { end(status); }
    void restart() override { end(std::nullopt); }

    Result<> open_outside(std::string address_or_path) override;
    bool ask(std::string title, std::string text, std::string yes, std::string no) override;
    void tell(std::string title, std::string text) override { show_message(false, std::move(title), std::move(text)); }
    void warn(std::string title, std::string text) override { show_message(true, std::move(title), std::move(text)); }
    Result<std::vector<Path>> pick_paths(
        std::string title, bool folder, bool several, std::optional<FileFilter>) override;
    Result<std::optional<Path>> pick_save_path(
        std::string title, std::string suggested_name, std::optional<FileFilter>) override;

    WindowThread& thread() { return thread_; }

    // The rest is for the window's thread.
    void add(std::string label, PageWindow&);
    PageWindow* find(std::string_view label) const; // null when it was closed
    void close();                                   // all, for good; whoever waits for a dialog is told

    struct End {
        std::optional<int> status; // none: the program is to start anew
    };
    std::optional<End> const& wanted_end() const { return wanted_end_; }

private:
    void on_window(std::string label, std::function<void(PageWindow&)> act);
    void end(std::optional<int> status);
    void show_message(bool of_failure, std::string title, std::string text);
    QWidget* dialog_parent() const;

    WindowThread thread_;
    std::map<std::string, QPointer<PageWindow>, std::less<>> windows_;
    std::optional<End> wanted_end_;
};

} // namespace zelvik
