#include "launch/terminal_session.h"

#include "launch/tools_path.h"

namespace zelvik::launch {

ptySession::ptySession(Context const& context, std::unique_ptr<PseudoTerminal> terminal, bool resizable)
    : open_(context)
    , terminal_(std::move(terminal))
    , resizable_(resizable)
    , kill_(open_.context(), [this] { terminal_->kill(); })
{
}

Result<std::size_t> ptySession::Read(char* buffer, std::size_t size)
{
    return terminal_->read(buffer, size, open_.context());
}

Result<> ptySession::Write(std::string_view bytes)
{
    return terminal_->write(bytes, open_.context());
}

Result<> ptySession::Resize(TerminalSize size)
{
    return resizable_ ? terminal_->resize(size) : Result<>();
}

void ptySession::Close()
{
    open_.cancel();
}

Result<std::unique_ptr<ptySession>> startTerminalPTY(
    Context const& context, ToolLauncher const& launcher, std::string_view folder, cliLaunchMode const& mode)
{
    auto const& environment = launcher.environment();
    Command command { .environment = launcher.cliChildEnv(mode, { "TERM=xterm-256color" }),
        .folder = folder,
        .inheritEnvironment = false };
    if (mode.viaWSL) {
        // script(1) opens the terminal that the shell uses, inside WSL. Ours only passes its bytes on.
        command.program = "wsl.exe";
        command.arguments = { "--", "bash", "-lc",
            wslToolsShellPrefix(environment)
                + R"(exec script -qfc "stty rows 30 cols 120 2>/dev/null; exec $SHELL -il" /dev/null)" };
    } else {
        auto const shell = environment.value("SHELL");
        command.program = environment.findProgram(shell) ? shell : "/bin/sh";
    }
    auto terminal = TRY(
        PseudoTerminal::start(command, {}, mode.viaWSL ? PseudoTerminal::Mode::Raw : PseudoTerminal::Mode::Ordinary));
    return std::unique_ptr<ptySession>(new ptySession(context, std::move(terminal), !mode.viaWSL));
}

} // namespace zelvik::launch
