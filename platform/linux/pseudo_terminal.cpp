#include "platform/pseudo_terminal.h"

#include "platform/linux/child_registry.h"
#include "platform/linux/context_poll.h"
#include "platform/linux/process_files.h"
#include "platform/linux/spawn.h"
#include "platform/linux/system_error.h"

#include <array>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <optional>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <termios.h>

namespace zelvik {

using namespace std::chrono_literals;

// The process group that the keys go to.
static std::optional<pid_t> foregroundJob(Descriptor const& terminal)
{
    pid_t job = 0;
    return ioctl(terminal.number(), TIOCGPGRP, &job) == 0 && job > 1 ? std::optional(job) : std::nullopt;
}

struct PseudoTerminal::State {
    Descriptor terminal;       // our end
    Descriptor ended;          // readable once the program has ended
    int id = 0;                // valid until the destructor, because nothing else reaps the program
    bool sessionEnded = false; // only used by the reading thread
};

PseudoTerminal::PseudoTerminal(std::unique_ptr<State> state)
    : state_(std::move(state))
{
}

Result<std::unique_ptr<PseudoTerminal>> PseudoTerminal::start(Command const& command, TerminalSize size, Mode mode)
{
    auto state = std::make_unique<State>();
    state->terminal = Descriptor(posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC | O_NONBLOCK));
    int const number = state->terminal.number();
    std::array<char, 64> device {};
    if (!state->terminal || grantpt(number) != 0 || unlockpt(number) != 0
        || ptsname_r(number, device.data(), device.size()) != 0)
        return failSystem("open a terminal");
    if (mode == Mode::Raw) {
        termios settings {};
        tcgetattr(number, &settings);
        cfmakeraw(&settings);
        tcsetattr(number, TCSANOW, &settings);
    }
    std::unique_ptr<PseudoTerminal> terminal(new PseudoTerminal(std::move(state)));
    TRY(terminal->resize(size));

    StandardStreams const streams { .terminal = device.data() };
    terminal->state_->id = TRY(startRegisteredChild(true, [&] { return spawn(command, streams); }));
    terminal->state_->ended = watchProcess(terminal->state_->id);
    if (!terminal->state_->ended)
        return failSystem("start {}", command.program);
    return terminal;
}

PseudoTerminal::~PseudoTerminal()
{
    if (state_->id == 0)
        return;
    killProcessTree(state_->id);
    unregisterChild(state_->id);
    while (waitpid(state_->id, nullptr, 0) < 0 && errno == EINTR) { }
}

Result<std::size_t> PseudoTerminal::read(char* buffer, std::size_t size, Context const& context)
{
    ContextPoll poll(context);
    for (;;) {
        pollfd files[] = {
            { state_->terminal.number(), POLLIN, 0 },
            { state_->sessionEnded ? -1 : state_->ended.number(), POLLIN, 0 },
        };
        // A process that has left the session may keep the terminal open.
        auto const until = state_->sessionEnded ? std::optional(SteadyClock::now() + 200ms) : std::nullopt;
        auto const outcome = poll.wait(files, until);
        if (outcome == ContextPoll::Outcome::ContextEnded)
            return fail(context.check().error());
        if (outcome == ContextPoll::Outcome::TimedOut)
            break;
        if (files[0].revents) {
            ssize_t const count = ::read(state_->terminal.number(), buffer, size);
            if (count > 0)
                return std::size_t(count);
            if (count == 0 || (errno != EAGAIN && errno != EINTR)) // EIO: no process has the terminal open
                break;
        }
        if (files[1].revents) {
            // Background jobs would otherwise go on writing to a terminal that nobody can use any more.
            killProcessTree(state_->id);
            state_->sessionEnded = true;
        }
    }
    return fail(Error("the terminal is closed", Cause::Closed));
}

Result<> PseudoTerminal::write(std::string_view bytes, Context const& context)
{
    ContextPoll poll(context);
    while (!bytes.empty()) {
        pollfd files[] = { { state_->terminal.number(), POLLOUT, 0 }, { state_->ended.number(), POLLIN, 0 } };
        if (poll.wait(files) == ContextPoll::Outcome::ContextEnded)
            return fail(context.check().error());
        if (files[1].revents)
            return fail(Error("the terminal is closed", Cause::Closed));
        ssize_t const count = ::write(state_->terminal.number(), bytes.data(), bytes.size());
        if (count >= 0)
            bytes.remove_prefix(std::size_t(count));
        else if (errno != EAGAIN && errno != EINTR)
            return fail(systemError(errno));
    }
    return {};
}

Result<> PseudoTerminal::resize(TerminalSize size)
{
    winsize const cells { .ws_row = size.rows, .ws_col = size.columns };
    if (ioctl(state_->terminal.number(), TIOCSWINSZ, &cells) != 0)
        return failSystem("resize the terminal");
    return {};
}

bool PseudoTerminal::hasForegroundJob() const
{
    auto const job = foregroundJob(state_->terminal);
    return job && *job != state_->id;
}

void PseudoTerminal::kill()
{
    if (auto const job = foregroundJob(state_->terminal))
        ::kill(-*job, SIGKILL);
    ::kill(state_->id, SIGKILL);
}

Result<Exit> PseudoTerminal::wait(Context const& context)
{
    pollfd ended { state_->ended.number(), POLLIN, 0 };
    if (ContextPoll(context).wait({ &ended, 1 }) == ContextPoll::Outcome::ContextEnded)
        return fail(context.check().error());
    siginfo_t info {};
    if (waitid(P_PID, id_t(state_->id), &info, WEXITED | WNOWAIT) != 0) // the destructor reaps it
        return failSystem("wait for the program in the terminal");
    if (info.si_code == CLD_EXITED)
        return Exit { .status = info.si_status };
    return Exit { .status = 128 + info.si_status, .signal = info.si_status };
}

} // namespace zelvik
