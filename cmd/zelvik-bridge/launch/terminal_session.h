// An interactive terminal in the pages: the user's shell, with the environment of a coding tool.
#pragma once

#include "launch/tool_launcher.h"
#include "platform/pseudo_terminal.h"

namespace zelvik::launch {

// One thread may read while another writes and resizes. The destructor ends everything that was started in the
// terminal.
class ptySession {
public:
    // Waits for output. Fails once the shell has ended or the session is closed.
    Result<std::size_t> Read(char* buffer, std::size_t size);
    Result<> Write(std::string_view);
    Result<> Resize(TerminalSize); // has no effect inside WSL

    // Whether the user has started a program that still runs. Always false inside WSL, where nothing tells.
    bool RunsProgram() const { return terminal_->hasForegroundJob(); }

    // Ends the shell. May be called more than once and from any thread.
    void Close();

private:
    friend Result<std::unique_ptr<ptySession>> startTerminalPTY(
        Context const&, ToolLauncher const&, std::string_view folder, cliLaunchMode const&);
    ptySession(Context const&, std::unique_ptr<PseudoTerminal>, bool resizable);

    Cancellation open_; // until Close() or the end of the context
    std::unique_ptr<PseudoTerminal> const terminal_;
    bool const resizable_;
    OnCancel const kill_;
};

// The shell runs where the tool runs, on this computer or inside WSL. The session is closed when the context ends.
Result<std::unique_ptr<ptySession>> startTerminalPTY(
    Context const&, ToolLauncher const&, std::string_view folder, cliLaunchMode const&);

} // namespace zelvik::launch
