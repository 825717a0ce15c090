// A window that notes what it is asked for, and answers for the person.
#pragma once

#include "common/shell_window.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <fmt/format.h>
#include <mutex>

namespace zelvik::testing {

class TestWindow final : public ShellWindow {
public:
    // "bridge-log "ready"" for an event, "exit 0", "ask Title: text [yes|no]".
    std::vector<std::string> take()
    {
        std::lock_guard const lock(mutex_);
        return std::exchange(notes_, {});
    }
    // False when nothing of the kind was noted within 10 s.
    bool wait_for(std::string const& note)
    {
        std::unique_lock lock(mutex_);
        return noted_.wait_for(
            lock, std::chrono::seconds(10), [&] { return std::ranges::find(notes_, note) != notes_.end(); });
    }

    void emit(std::string event, json::Value payload) override { note(event + " " + json::encode(payload)); }
    void bring_forward(std::string label) override { note("bring forward " + label); }
    void reload(std::string label) override { note("reload " + label); }
    void forget_loaded_files() override { note("forget loaded files"); }
    void run_script(std::string label, std::string script) override { note("run in " + label + ": " + script); }
    void notify(std::string title, std::string text) override { note("notify " + title + ": " + text); }
    Result<> open_outside(std::string address) override
    {
        note("open " + address);
        if (breaks_off)
            throw std::runtime_error("out of threads");
        return opening;
    }
    Result<> opening;
    bool breaks_off = false;
    void exit(int status) override { note("exit " + std::to_string(status)); }
    void restart() override { note("restart"); }

    bool says_yes = true;
    bool ask(std::string title, std::string text, std::string yes, std::string no) override
    {
        note("ask " + title + ": " + text + " [" + yes + "|" + no + "]");
        return says_yes;
    }
    void tell(std::string title, std::string text) override { note("tell " + title + ": " + text); }
    void warn(std::string title, std::string text) override { note("warn " + title + ": " + text); }

    // "pick files Select media (*.gguf)", "save Save PDF: notes.pdf (*.pdf)"
    Result<std::vector<Path>> picks;
    Result<std::vector<Path>> pick_paths(
        std::string title, bool folder, bool several, std::optional<FileFilter> filter) override
    {
        note(fmt::format("pick {} {}{}", folder ? "folder" : several ? "files" : "file", title, described(filter)));
        return picks;
    }
    Result<std::optional<Path>> pick_save_path(
        std::string title, std::string name, std::optional<FileFilter> filter) override
    {
        note("save " + title + ": " + name + described(filter));
        auto const paths = TRY(picks);
        return paths.empty() ? std::nullopt : std::optional(paths.front());
    }

private:
    static std::string described(std::optional<FileFilter> const& filter)
    {
        return filter ? fmt::format(" ({}: {})", filter->name, fmt::join(filter->extensions, " ")) : "";
    }

    void note(std::string text)
    {
        std::lock_guard const lock(mutex_);
        notes_.push_back(std::move(text));
        noted_.notify_all();
    }

    std::mutex mutex_; // guards notes_
    std::condition_variable noted_;
    std::vector<std::string> notes_;
};

} // namespace zelvik::testing
