// What the rules of the shell ask of its windows. The Qt layer implements it; tests stand in for it.
#pragma once

#include "base/json.h"
#include "platform/files.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace zelvik {

// Windows are named by their label. What a window that doesn't exist is asked to do is ignored.
class ShellWindow {
public:
    virtual ~ShellWindow() = default;

    // Safe from every thread; each returns at once and happens on the window's thread, in order.
    virtual void emit(std::string event, json::Value payload) = 0; // to all pages
    virtual void bring_forward(std::string label) = 0;             // show, unminimise, focus
    virtual void reload(std::string label) = 0;
    virtual void forget_loaded_files() = 0; // pages that load from now on ask for their scripts and styles anew
    virtual void run_script(std::string label, std::string script) = 0;
    virtual void notify(std::string title, std::string text) = 0; // by the system's notifications
    virtual void exit(int status) = 0;
    virtual void restart() = 0;

    // All that follow wait, most of them for the person: not to be called on the window's thread. A dialog that the
    // program's end has closed counts as answered with no.

    // Hands an address, a file or a folder to the program that the person has for it.
    virtual Result<> open_outside(std::string address_or_path) = 0;

    virtual bool ask(std::string title, std::string text, std::string yes, std::string no) = 0;
    virtual void tell(std::string title, std::string text) = 0;
    virtual void warn(std::string title, std::string text) = 0; // the same, of something that has failed

    struct FileFilter {
        std::string name;
        std::vector<std::string> extensions; // without the dot
    };
    // The chosen paths in the dialog's order; none when the person cancelled. Fails with Cause::Closed when the dialog
    // will never be answered.
    virtual Result<std::vector<Path>> pick_paths(
        std::string title, bool folder, bool several, std::optional<FileFilter>)
        = 0;
    virtual Result<std::optional<Path>> pick_save_path(
        std::string title, std::string suggested_name, std::optional<FileFilter>)
        = 0;
};

} // namespace zelvik
