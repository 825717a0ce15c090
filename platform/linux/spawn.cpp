#include "platform/linux/spawn.h"

#include "platform/linux/system_error.h"
#include "platform/program.h"
#include "platform/system.h"

#include <algorithm>
#include <csignal>
#include <fcntl.h>
#include <map>
#include <spawn.h>
#include <thread>
#include <unistd.h>

namespace zelvik {
namespace {

// Sets the process-wide signal dispositions that child processes need.
void prepareForChildren()
{
    ignoreBrokenPipes(); // a child need not read its input
    // An ignored SIGCHLD is inherited from the parent process, and would make exit statuses unavailable.
    struct sigaction action { };
    if (sigaction(SIGCHLD, nullptr, &action) == 0 && action.sa_handler == SIG_IGN)
        std::signal(SIGCHLD, SIG_DFL);
}

// By name; each entry is "NAME=value".
using Environment = std::map<std::string_view, char const*>;

Environment environmentFor(Command const& command)
{
    Environment entries;
    auto add = [&](char const* entry) {
        std::string_view const text = entry;
        if (auto const nameEnd = text.find('='); nameEnd != std::string_view::npos)
            entries[text.substr(0, nameEnd)] = entry;
    };
    for (char** entry = environ; command.inheritEnvironment && entry && *entry; ++entry)
        add(*entry);
    for (std::string const& entry : command.environment)
        add(entry.c_str());
    return entries;
}

Result<Path> locate(std::string const& program, Environment const& environment)
{
    if (program.find('/') != std::string::npos)
        return Path(program);
    constexpr std::string_view variable = "PATH";
    auto const entry = environment.find(variable);
    if (entry != environment.end()) {
        if (auto path = findProgram(program, std::string_view(entry->second).substr(variable.size() + 1)))
            return *std::move(path);
    }
    return fail(Error(fmt::format("start {}: no such program in PATH", program), Cause::NotFound));
}

// Owns the attributes and file actions of posix_spawn().
struct SpawnOptions {
    SpawnOptions()
    {
        posix_spawnattr_init(&attributes);
        posix_spawn_file_actions_init(&actions);
    }
    SpawnOptions(SpawnOptions const&) = delete;
    ~SpawnOptions()
    {
        posix_spawnattr_destroy(&attributes);
        posix_spawn_file_actions_destroy(&actions);
    }

    posix_spawnattr_t attributes;
    posix_spawn_file_actions_t actions;
};

} // namespace

Result<int> spawn(Command const& command, StandardStreams const& streams)
{
    auto containsNul = [](std::string const& text) { return text.find('\0') != std::string::npos; };
    if (containsNul(command.program) || containsNul(command.folder)
        || std::ranges::any_of(command.arguments, containsNul) || std::ranges::any_of(command.environment, containsNul))
        return fail("start {}: an argument holds a NUL", command.program.c_str());
    std::error_code missing;
    if (!command.folder.empty() && !std::filesystem::is_directory(command.folder, missing))
        return fail("start {}: there is no folder {}", command.program, command.folder.native());

    prepareForChildren();
    Environment const environment = environmentFor(command);
    Path const program = TRY(locate(command.program, environment));

    std::vector<char*> arguments { const_cast<char*>(command.program.c_str()) };
    for (std::string const& argument : command.arguments)
        arguments.push_back(const_cast<char*>(argument.c_str()));
    arguments.push_back(nullptr);
    std::vector<char*> entries;
    for (auto const& [name, entry] : environment)
        entries.push_back(const_cast<char*>(entry));
    entries.push_back(nullptr);

    SpawnOptions options;
    // A new session has no controlling terminal, so the child can't take over ours or block on a password prompt.
    posix_spawnattr_setflags(&options.attributes, POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    sigset_t signals;
    sigemptyset(&signals);
    posix_spawnattr_setsigmask(&options.attributes, &signals);
    sigfillset(&signals);
    posix_spawnattr_setsigdefault(&options.attributes, &signals);

    auto* const actions = &options.actions;
    if (streams.terminal.empty()) {
        posix_spawn_file_actions_adddup2(actions, streams.input, STDIN_FILENO);
        posix_spawn_file_actions_adddup2(actions, streams.output, STDOUT_FILENO);
        posix_spawn_file_actions_adddup2(actions, streams.errors, STDERR_FILENO);
    } else {
        // The first terminal that the leader of a session opens becomes its controlling terminal.
        posix_spawn_file_actions_addopen(actions, STDIN_FILENO, streams.terminal.c_str(), O_RDWR, 0);
        posix_spawn_file_actions_adddup2(actions, STDIN_FILENO, STDOUT_FILENO);
        posix_spawn_file_actions_adddup2(actions, STDIN_FILENO, STDERR_FILENO);
    }
    posix_spawn_file_actions_addclosefrom_np(actions, STDERR_FILENO + 1);
    if (!command.folder.empty())
        posix_spawn_file_actions_addchdir_np(actions, command.folder.c_str());

    for (int attempt = 1;; ++attempt) {
        pid_t id = 0;
        int const failure
            = posix_spawn(&id, program.c_str(), actions, &options.attributes, arguments.data(), entries.data());
        if (failure == 0)
            return id;
        // ETXTBSY: a file that was just written stays open for writing for a few microseconds if another thread is
        // starting a child, which has a copy of the descriptor.
        if (failure != ETXTBSY || attempt == 10)
            return fail(systemError(failure).within("start " + program.native()));
        std::this_thread::sleep_for(std::chrono::milliseconds(attempt));
    }
}

} // namespace zelvik
