#include "platform/child_process.h"

#include "platform/linux/context_poll.h"
#include "platform/linux/open_file.h"
#include "platform/linux/process_files.h"
#include "platform/linux/spawn.h"
#include "platform/linux/system_error.h"
#include "platform/thread.h"

#include <condition_variable>
#include <csignal>
#include <mutex>
#include <sys/wait.h>
#include <thread>

namespace zelvik {
namespace {

using namespace std::chrono_literals;

using Bytes = std::function<void(std::string_view)>;

Result<std::pair<Descriptor, Descriptor>> makePipe()
{
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        return failSystem("pipe");
    return std::pair(Descriptor(ends[0]), Descriptor(ends[1]));
}

// A started program, our ends of its pipes, and the duty to reap it.
class Process {
public:
    enum class Input { Piped, None };

    Result<> start(Command const& command, Input kind)
    {
        auto [childInput, ourInput]
            = kind == Input::Piped ? TRY(makePipe()) : std::pair(TRY(openFile("/dev/null", O_RDONLY)), Descriptor());
        auto [ourOutput, childOutput] = TRY(makePipe());
        auto [ourErrors, childErrors] = TRY(makePipe());
        // A child that doesn't read must not stop us from reading what it writes.
        if (ourInput)
            fcntl(ourInput.number(), F_SETFL, O_NONBLOCK);

        id_ = TRY(spawn(command, { childInput.number(), childOutput.number(), childErrors.number() }));
        ended = watchProcess(id_);
        if (!ended)
            return failSystem("start {}", command.program);
        input = std::move(ourInput);
        output = std::move(ourOutput);
        errors = std::move(ourErrors);
        return {};
    }

    ~Process()
    {
        signal(SIGKILL);
        reap();
    }

    int id() const
    {
        std::lock_guard lock(mutex_);
        return id_;
    }

    // To the whole group, which keeps its number at least until the process is reaped.
    void signal(int number)
    {
        std::lock_guard lock(mutex_);
        if (id_ == 0)
            return;
        ending_ = true;
        ::kill(-id_, number);
    }

    // Whether a signal was sent before the process had been reaped.
    bool ending() const
    {
        std::lock_guard lock(mutex_);
        return ending_;
    }

    Exit reap()
    {
        std::lock_guard lock(mutex_);
        if (id_ == 0)
            return {};
        if (ending_)
            ::kill(-id_, SIGKILL);
        int status = W_EXITCODE(255, 0); // should anybody else have reaped it, that is no success
        while (waitpid(id_, &status, 0) < 0 && errno == EINTR) { }
        id_ = 0;
        if (WIFSIGNALED(status))
            return { .status = 128 + WTERMSIG(status), .signal = WTERMSIG(status) };
        return { .status = WEXITSTATUS(status) };
    }

    Descriptor ended; // readable once the process has ended
    Descriptor input;
    Descriptor output;
    Descriptor errors;

private:
    mutable std::mutex mutex_; // guards what follows
    int id_ = 0;
    bool ending_ = false;
};

// Writes as much as the pipe takes; closes it when all is written or nobody reads.
void feed(Descriptor& pipe, std::string_view& bytes)
{
    ssize_t const count = write(pipe.number(), bytes.data(), bytes.size());
    if (count >= 0)
        bytes.remove_prefix(std::size_t(count));
    if (bytes.empty() || (count < 0 && errno != EAGAIN && errno != EINTR))
        pipe.close();
}

void drain(Descriptor& pipe, Bytes const& take)
{
    char chunk[64 << 10];
    ssize_t const count = read(pipe.number(), chunk, sizeof chunk);
    if (count > 0)
        take({ chunk, std::size_t(count) });
    else if (count == 0 || errno != EINTR)
        pipe.close();
}

// Serves the process's pipes until it has ended and they are closed, and reaps it. The end of the context kills it.
Exit attend(
    Context const& context, Process& process, std::string_view input, Bytes const& onOutput, Bytes const& onErrors)
{
    std::optional<ContextPoll> poll(std::in_place, context);
    std::optional<SteadyTime> ended;
    Duration patience = 2s; // with others that hold the pipes when the process has ended

    while (!ended || process.output || process.errors) {
        pollfd files[] = {
            { ended ? -1 : process.ended.number(), POLLIN, 0 },
            { process.input.number(), POLLOUT, 0 },
            { process.output.number(), POLLIN, 0 },
            { process.errors.number(), POLLIN, 0 },
        };
        auto const outcome = poll->wait(files, ended ? std::optional(*ended + patience) : std::nullopt);
        if (outcome == ContextPoll::Outcome::TimeIsUp)
            break;
        if (outcome == ContextPoll::Outcome::ContextEnded) {
            process.signal(SIGKILL);
            patience = 100ms;
            poll.emplace(Context::background());
            continue;
        }
        if (files[0].revents)
            ended = SteadyClock::now();
        if (files[1].revents)
            feed(process.input, input);
        if (files[2].revents)
            drain(process.output, onOutput);
        if (files[3].revents)
            drain(process.errors, onErrors);
    }
    return process.reap();
}

// Cuts a stream into lines.
class LineCutter {
public:
    explicit LineCutter(Bytes onLine)
        : onLine_(std::move(onLine))
    {
    }

    void add(std::string_view bytes)
    {
        for (auto end = bytes.find('\n'); end != std::string_view::npos; end = bytes.find('\n')) {
            std::string_view line = bytes.substr(0, end);
            if (!begun_.empty())
                line = begun_ += line;
            if (!tooLong_ && line.size() < limit)
                deliver(line);
            begun_.clear();
            tooLong_ = false;
            bytes.remove_prefix(end + 1);
        }
        if (!tooLong_)
            begun_ += bytes;
        if (begun_.size() >= limit) {
            tooLong_ = true;
            begun_.clear();
        }
    }

    // The last line may lack its line break.
    void finish()
    {
        if (!begun_.empty())
            deliver(begun_);
    }

private:
    static constexpr std::size_t limit = 1 << 20; // with the line feed

    void deliver(std::string_view line)
    {
        if (line.ends_with('\r'))
            line.remove_suffix(1);
        onLine_(line);
    }

    Bytes onLine_;
    std::string begun_;
    bool tooLong_ = false; // the line that has begun is skipped
};

} // namespace

Result<Output> run(Context const& context, Command const& command, std::size_t outputLimit)
{
    TRY(context.check());
    Process process;
    TRY(process.start(command, command.input.empty() ? Process::Input::None : Process::Input::Piped));

    Output output;
    auto keepIn = [&](std::string& kept) {
        return [&](std::string_view bytes) {
            std::size_t const room = outputLimit - kept.size();
            output.cut = output.cut || bytes.size() > room;
            kept += bytes.substr(0, room);
        };
    };
    output.exit = attend(context, process, command.input, keepIn(output.out), keepIn(output.err));
    if (process.ending())
        TRY(context.check());
    return output;
}

// Shared with the thread that serves the process: it lives on for a moment when a listener destroys the ChildProcess.
struct ChildProcess::State {
    void serve(std::string const& commandInput)
    {
        LineCutter outputLines([this](std::string_view line) { call(listeners.onOutputLine, line); });
        LineCutter errorLines([this](std::string_view line) { call(listeners.onErrorLine, line); });
        Exit const result = attend(
            killed.context(), process, commandInput, [&](std::string_view bytes) { outputLines.add(bytes); },
            [&](std::string_view bytes) { errorLines.add(bytes); });
        outputLines.finish();
        errorLines.finish();
        {
            std::lock_guard lock(mutex);
            exit = result;
            changed.notify_all();
        }
        call(listeners.onExit, result);
    }

    template <class Argument>
    void call(std::function<void(Argument)> const& listener, Argument argument)
    {
        if (listener && !abandoned)
            listener(argument);
    }

    Process process;
    Cancellation killed { Context::background() };
    Listeners listeners;
    bool abandoned = false; // by a listener; only the serving thread looks at it
    std::thread server;

    std::mutex writing; // held for a whole write

    std::mutex mutex; // guards what follows
    std::condition_variable_any changed;
    std::shared_ptr<Descriptor> input; // closed by the last who uses it
    std::optional<Exit> exit;
};

ChildProcess::ChildProcess(std::shared_ptr<State> state)
    : state_(std::move(state))
{
}

Result<std::unique_ptr<ChildProcess>> ChildProcess::start(Command const& command, Listeners listeners)
{
    auto state = std::make_shared<State>();
    state->listeners = std::move(listeners);
    TRY(state->process.start(command, Process::Input::Piped));
    if (command.input.empty())
        state->input = std::make_shared<Descriptor>(std::move(state->process.input));
    try {
        state->server = std::thread([state, input = command.input] { state->serve(input); });
    } catch (std::system_error const& error) {
        return fail("start {}: {}", command.program, error.what());
    }
    return std::unique_ptr<ChildProcess>(new ChildProcess(std::move(state)));
}

ChildProcess::~ChildProcess()
{
    kill();
    if (state_->server.get_id() == std::this_thread::get_id()) {
        state_->abandoned = true;
        state_->server.detach();
    } else {
        state_->server.join();
    }
}

int ChildProcess::id() const
{
    return state_->process.id();
}

Result<> ChildProcess::write(std::string_view bytes)
{
    std::lock_guard whole(state_->writing);
    std::unique_lock lock(state_->mutex);
    auto const input = state_->input;
    lock.unlock();
    if (!input)
        return fail(Error("standard input is closed", Cause::Closed));

    while (!bytes.empty()) {
        ssize_t const count = ::write(input->number(), bytes.data(), bytes.size());
        if (count >= 0) {
            bytes.remove_prefix(std::size_t(count));
            continue;
        }
        if (errno != EAGAIN && errno != EINTR)
            return fail(systemError(errno));
        // Another process may hold the reading end without reading, so the child's own end counts as well.
        pollfd files[] = { { input->number(), POLLOUT, 0 }, { state_->process.ended.number(), POLLIN, 0 } };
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
    state_->process.signal(SIGTERM);
}

void ChildProcess::kill()
{
    state_->process.signal(SIGKILL); // now, even while a listener keeps the serving thread
    state_->killed.cancel();
}

Result<Exit> ChildProcess::wait(Context const& context)
{
    std::unique_lock lock(state_->mutex);
    auto const ended = [&] { return state_->exit.has_value(); };
    if (auto const deadline = context.deadline())
        state_->changed.wait_until(lock, context.stopToken(), *deadline, ended);
    else
        state_->changed.wait(lock, context.stopToken(), ended);
    if (state_->exit)
        return *state_->exit;
    return fail(context.check().error());
}

Result<int> startDetached(Command const& command)
{
    auto const nothing = TRY(openFile("/dev/null", O_RDWR));
    int const id = TRY(spawn(command, { nothing.number(), nothing.number(), nothing.number() }));
    // Without a thread it runs all the same, and keeps its entry in the process table until we leave.
    (void)startSmallThread([id] { waitpid(id, nullptr, 0); });
    return id;
}

} // namespace zelvik
