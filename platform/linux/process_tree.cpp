#include "platform/process_tree.h"

#include "base/text.h"
#include "platform/child_process.h"
#include "platform/linux/process_files.h"

#include <algorithm>
#include <charconv>
#include <csignal>
#include <poll.h>
#include <set>
#include <sys/stat.h>

namespace zelvik {
namespace {

struct TableEntry {
    int id;
    char state; // R running, S sleeping, D in a system call that can't be interrupted, T stopped, Z zombie…
    int parent;
    int session;
};

std::vector<TableEntry> processTable()
{
    std::vector<TableEntry> table;
    std::error_code gone;
    for (auto const& folder : std::filesystem::directory_iterator("/proc", gone)) {
        std::string const name = folder.path().filename();
        TableEntry entry {};
        if (std::from_chars(name.data(), name.data() + name.size(), entry.id).ec != std::errc())
            continue;
        // "17 (a name) S 1 17 17 …": the name may contain any character, including parentheses.
        auto const status = readFile(folder.path() / "stat");
        if (!status)
            continue;
        auto const nameEnd = status->rfind(')');
        if (nameEnd != std::string::npos
            && std::sscanf(status->c_str() + nameEnd + 1, " %c %d %*d %d", &entry.state, &entry.parent, &entry.session)
                == 3)
            table.push_back(entry);
    }
    return table;
}

// With the root itself.
std::set<int> treeOf(int root, std::vector<TableEntry> const& table)
{
    std::set<int> tree { root };
    for (std::size_t known = 0; known != tree.size();) {
        known = tree.size();
        for (auto const& process : table) {
            if (tree.contains(process.parent))
                tree.insert(process.id);
        }
    }
    return tree;
}

// Sends SIGSTOP to a process and its descendants, parents first, so that none can fork or exit and orphan its children.
// Descendants that are already orphans are found by their session id.
std::vector<int> stopTree(int root)
{
    std::vector<int> tree;
    auto stop = [&](int id) {
        if (id != getpid() && kill(id, SIGSTOP) == 0)
            tree.push_back(id);
    };
    auto inTree = [&](int id) { return std::ranges::find(tree, id) != tree.end(); };

    stop(root);
    constexpr int maxRounds = 100;
    // A process can fork between the listing of a table and the reading of its state, so one quiet round isn't enough.
    int quietRounds = 0;
    for (int round = 0; !tree.empty() && quietRounds < 2 && round < maxRounds; ++round) {
        ++quietRounds;
        for (auto const& process : processTable()) {
            if (inTree(process.id)) {
                if (std::string_view("RSD").contains(process.state)) // it may still fork
                    quietRounds = 0;
            } else if (inTree(process.parent) || inTree(process.session)) {
                stop(process.id);
                quietRounds = 0;
            }
        }
    }
    return tree;
}

} // namespace

bool killProcessTree(int processId)
{
    // kill() treats ids below 1 as process groups.
    if (processId <= 1 || processId == getpid())
        return false;
    Descriptor const root = watchProcess(processId);
    if (!root && errno == ESRCH)
        return true;
    auto const tree = stopTree(processId);
    for (int const id : tree)
        kill(id, SIGKILL);
    pollfd ended { root.number(), POLLIN, 0 };
    constexpr int timeout = 5000; // ms; only a process that is stuck in the kernel takes this long
    return root && !tree.empty() && poll(&ended, 1, timeout) > 0;
}

bool hasDescendantInOtherSession(int processId)
{
    if (processId <= 1)
        return false;
    auto const table = processTable();
    auto const tree = treeOf(processId, table);
    int const session = getsid(processId);
    return std::ranges::any_of(table, [&](TableEntry const& process) {
        return process.session != session && process.state != 'Z' && tree.contains(process.id);
    });
}

void killLeftProcesses(Path const& folder, std::string_view variable, std::string_view value)
{
    if (value.empty()) // every process without the variable would match
        return;
    std::error_code failure;
    Path const top = std::filesystem::weakly_canonical(folder, failure) / "";
    auto const table = processTable();
    auto const own = treeOf(getpid(), table);
    for (auto const& process : table) {
        if (own.contains(process.id) || environmentOf(process.id, variable) != value)
            continue;
        auto const worksIn = std::filesystem::read_symlink(fmt::format("/proc/{}/cwd", process.id), failure) / "";
        if (worksIn.native().starts_with(top.native()))
            killProcessTree(process.id);
    }
}

std::vector<ProcessInfo> ownProcesses()
{
    std::vector<ProcessInfo> own;
    for (auto const& process : processTable()) {
        std::string const id = std::to_string(process.id);
        struct stat status { };
        if (stat(("/proc/" + id).c_str(), &status) != 0 || status.st_uid != geteuid())
            continue;
        if (auto program = programOf(id)) // kernel threads and zombies have none
            own.push_back({ process.id, process.parent, *std::move(program) });
    }
    return own;
}

std::string environmentOf(int processId, std::string_view name)
{
    auto const entries = readFile("/proc/" + std::to_string(processId) + "/environ");
    if (!entries)
        return {};
    for (std::string_view const entry : text::split(*entries, '\0')) {
        if (entry.starts_with(name) && entry.substr(name.size()).starts_with('='))
            return std::string(entry.substr(name.size() + 1));
    }
    return {};
}

std::vector<std::string> argumentsOf(int processId)
{
    auto const texts = readFile("/proc/" + std::to_string(processId) + "/cmdline");
    if (!texts || texts->empty())
        return {};
    auto const arguments = text::split(std::string_view(*texts).substr(0, texts->size() - 1), '\0');
    return { arguments.begin(), arguments.end() };
}

} // namespace zelvik
