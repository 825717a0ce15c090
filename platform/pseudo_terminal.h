// A program on a terminal of its own. exitNow() kills it with everything that was started in it.
#pragma once

#include "platform/child_process.h"

#include <cstdint>

namespace zelvik {

struct TerminalSize {
    std::uint16_t columns = 120;
    std::uint16_t rows = 30;
};

// One thread may read while another writes.
class PseudoTerminal {
public:
    enum class Mode {
        Ordinary, // with echo and line editing
        Raw,      // passes all bytes on unchanged in both directions, like a pair of pipes
    };

    // Command::input must be empty.
    static Result<std::unique_ptr<PseudoTerminal>> start(Command const&, TerminalSize, Mode = Mode::Ordinary);

    // Kills the program and every process of its session.
    ~PseudoTerminal();

    // Waits for output and returns the number of bytes. Fails with Cause::Closed once the program has ended and its
    // output is read.
    Result<std::size_t> read(char* buffer, std::size_t size, Context const&);

    // Waits while the program doesn't read.
    Result<> write(std::string_view bytes, Context const&);

    Result<> resize(TerminalSize);

    // Whether the program, a shell, runs another one in the foreground. It doesn't while it waits for a command.
    bool hasForegroundJob() const;

    // Kills the program and its foreground job. Never waits; may be called from any thread.
    void kill();

    // Waits until the program has ended.
    Result<Exit> wait(Context const&);

private:
    struct State;
    explicit PseudoTerminal(std::unique_ptr<State>);
    std::unique_ptr<State> const state_;
};

} // namespace zelvik
