/*
 * Runs programs in three ways: to their end while collecting output, in the background with
 * listeners, or detached with no input or output. In the background case a reader thread drives
 * everything: it passes raw bytes to the listeners, cuts them into lines, records the exit for
 * wait() and lastly calls the exit listener. The ChildProcess and that thread share one State,
 * which lasts until both have let go of it. A listener that blocks therefore holds up all later
 * events.
 */
#include "platform/child_process.h"

#include "base/line_splitter.h"
#include "platform/linux/open_file.h"
#include "platform/linux/process.h"
#include "platform/linux/spawn.h"
#include "platform/linux/system_error.h"
#include "platform/program.h"
#include "platform/thread.h"

#include <condition_variable>
#include <csignal>
#include <poll.h>
#include <sys/wait.h>
#include <thread>

namespace zelvik {
namespace {

// Runs a listener and turns an exception into an error.
Result<> catchExceptions(std::invocable auto const& listener)
{
    try {
        listener();
        return {};
    } catch (std::exception const& exception) {
        return fail(Error(fmt::format("{}: {}", errListenerThrew.message(), exception.what()), errListenerThrew));
    } catch (...) {
        // Catches what is not a std::exception too: anything that left the reader thread's
        // function would end the whole program.
        return fail(errListenerThrew);
    }
}

} // namespace

Result<Output> run(Context const& context, Command const& command, std::size_t outputLimit)
{
    TRY(context.check());
    Process process;
    TRY(process.start(command, command.input.empty() ? Process::Input::None : Process::Input::Piped));

    Output output;
    auto appendTo = [&](std::string& kept) {
        return [&](std::string_view bytes) {
            // Cannot underflow, as no more than the limit is ever kept. With a limit of 10 and 8
            // bytes kept, a piece of 5 adds 2 and sets truncated; later pieces add nothing. Each
            // stream has the limit to itself.
            std::size_t const available = outputLimit - kept.size();
            output.truncated = output.truncated || bytes.size() > available;
            kept += bytes.substr(0, available);
        };
    };
    output.exit = process.serve(context, command.input, appendTo(output.out), appendTo(output.err));
    // The signal may have come from elsewhere. Only if the context has ended does its error
    // replace the output.
    if (process.wasSignalled())
        TRY(context.check());
    return output;
}

// Shared with the reader thread, which outlives the ChildProcess briefly when a listener destroys it.
struct ChildProcess::State {
    void serve(std::string const& commandInput)
    {
        LineSplitter outputLines = splitterFor(listeners.onOutputLine, errOutputLineTooLong);
        LineSplitter errorLines = splitterFor(listeners.onErrorLine, errErrorLineTooLong);
        auto const onOutput = [&](std::string_view bytes) {
            call(listeners.onOutputBytes, bytes);
            // Without a line listener nothing is split, so no overlong line is reported either.
            if (listeners.onOutputLine)
                outputLines.add(bytes);
        };
        auto const onErrors = [&](std::string_view bytes) {
            call(listeners.onErrorBytes, bytes);
            if (listeners.onErrorLine)
                errorLines.add(bytes);
        };
        Exit const result = process.serve(killed.context(), commandInput, onOutput, onErrors);
        outputLines.finish();
        errorLines.finish();
        {
            std::lock_guard lock(mutex);
            exit = result;
            changed.notify_all();
        }
        // Runs without the mutex and after the exit is stored, so this listener may call wait()
        // and gets the result at once. In another thread, wait() can return before this listener
        // has finished.
        call(listeners.onExit, result);
    }

    LineSplitter splitterFor(Process::Bytes const& listener, ErrorKind const& tooLong)
    {
        return { [this, &listener](std::string_view line) { call(listener, line); },
            [this, &tooLong] { report(fail(tooLong).error()); } };
    }

    template <class Argument>
    void call(std::function<void(Argument)> const& listener, Argument argument)
    {
        if (!listener || abandoned)
            return;
        if (auto const called = catchExceptions([&] { listener(argument); }); !called)
            report(called.error());
    }

    void report(Error const& error)
    {
        // Falls back to standard error if there is no failure listener, if it throws itself, or if
        // the ChildProcess is gone.
        if (listeners.onFailure && !abandoned && catchExceptions([&] { listeners.onFailure(error); }))
            return;
        (void)writeAll(STDERR_FILENO, fmt::format("{}: {}\n", program, error.text()),
            Context::background().withTimeout(std::chrono::seconds(1)));
    }

    std::string program;
    Process process;
    Cancellation killed { Context::background() };
    Listeners listeners;
    bool abandoned = false; // a listener destroyed the ChildProcess; only used by the reader thread
    std::thread reader;

    // Taken before the other mutex, which is not held while writing. This one keeps the bytes of
    // two concurrent writes from mixing.
    std::mutex writeMutex; // held for a whole write

    std::mutex mutex; // guards the fields below
    std::condition_variable_any changed;
    // Null after closeInput(), and from the start if the command brought its own input.
    std::shared_ptr<Descriptor> input; // shared with writes in progress
    std::optional<Exit> exit;
};

ChildProcess::ChildProcess(std::shared_ptr<State> state)
    : state_(std::move(state))
{
}

Result<std::unique_ptr<ChildProcess>> ChildProcess::start(Command const& command, Listeners listeners)
{
    auto state = std::make_shared<State>();
    state->program = command.program;
    state->listeners = std::move(listeners);
    TRY(state->process.start(command, Process::Input::Piped));
    if (command.input.empty())
        state->input = std::make_shared<Descriptor>(state->process.takeInput());
    try {
        // The thread has its own copy of the input, so the command need not outlive this call.
        // Listeners may run before start() has returned.
        state->reader = std::thread([state, input = command.input] { state->serve(input); });
    } catch (std::system_error const& error) {
        return fail("start {}: {}", command.program, error.what());
    }
    return std::unique_ptr<ChildProcess>(new ChildProcess(std::move(state)));
}

ChildProcess::~ChildProcess()
{
    kill();
    // A listener is destroying the object on the reader thread, which cannot join itself.
    // Otherwise join() waits for the running listener, so the caller must not hold a lock that a
    // listener needs.
    if (state_->reader.get_id() == std::this_thread::get_id()) {
        state_->abandoned = true;
        state_->reader.detach();
    } else {
        state_->reader.join();
    }
}

int ChildProcess::id() const
{
    return state_->process.id();
}

Result<> ChildProcess::write(std::string_view bytes)
{
    std::lock_guard writeLock(state_->writeMutex);
    std::unique_lock lock(state_->mutex);
    // This copy keeps the pipe open until the write ends, even if closeInput() is called
    // meanwhile. That call need not wait for a slow child.
    auto const input = state_->input;
    lock.unlock();
    if (!input)
        return fail(Error("standard input is closed", Cause::Closed));

    while (!bytes.empty()) {
        ssize_t const count = ::write(input->number(), bytes.data(), bytes.size());
        if (count >= 0) {
            // A pipe may take only a part: if it accepts 4 of 10 bytes, the next round offers the
            // other 6.
            bytes.remove_prefix(std::size_t(count));
            continue;
        }
        if (errno != EAGAIN && errno != EINTR)
            return fail(systemError(errno));
        // Another process may keep the pipe open without reading, so also watch for the child's exit.
        pollfd files[] = { { input->number(), POLLOUT, 0 }, { state_->process.exitDescriptor(), POLLIN, 0 } };
        if (poll(files, std::size(files), -1) > 0 && files[1].revents)
            return fail(Error("the process has ended", Cause::Closed));
    }
    return {};
}

void ChildProcess::closeInput()
{
    std::lock_guard lock(state_->mutex);
    state_->input = nullptr;
}

void ChildProcess::terminate()
{
    // Leaves the reader's context alone, so output is still delivered while the child shuts down.
    state_->process.signal(SIGTERM);
}

void ChildProcess::kill()
{
    state_->process.signal(SIGKILL); // immediately, even while a listener blocks the reader thread
    state_->killed.cancel();
}

Result<Exit> ChildProcess::wait(Context const& context)
{
    // Must not be called from a listener that runs before the exit is stored: it would block the
    // thread that has to store it.
    std::unique_lock lock(state_->mutex);
    auto const ended = [&] { return state_->exit.has_value(); };
    if (auto const deadline = context.deadline())
        state_->changed.wait_until(lock, context.stopToken(), *deadline, ended);
    else
        state_->changed.wait(lock, context.stopToken(), ended);
    // Checked first, so an exit counts even if the context ended at the same moment.
    if (state_->exit)
        return *state_->exit;
    return fail(context.check().error());
}

Result<int> startDetached(Command const& command)
{
    auto const nothing = TRY(openFile("/dev/null", O_RDWR));
    int const id = TRY(spawn(command, { nothing.number(), nothing.number(), nothing.number() }));
    // If no thread can be started, the child stays a zombie from its exit until ours.
    (void)startSmallThread([id] { waitpid(id, nullptr, 0); });
    // The child may already have exited and been reaped by now, so the id is no proof that it
    // still runs.
    return id;
}

} // namespace zelvik
