/*
 * Prepares a daemon, a git repository and a scripted coding tool for benchmarks, and controls runs
 * of the tool over HTTP. CodeAgentDaemon::start() sets up the tools first, then the repository,
 * and starts the daemon last, with the environment that git() uses too. A run then goes from
 * startRun(), whose id the other calls take, through attach() to discard(). Requests need the
 * server, so they work only on an object that start() has returned.
 */
#include "code_agent_daemon.h"

#include "platform/system.h"

namespace zelvik::bench {

using namespace std::chrono_literals;

namespace {

// File 250 becomes src/2/file250.txt, so that no folder gets more than 100 files.
constexpr int filesPerFolder = 100;

// A commit for `git fast-import`, which is much faster than `git add`. Each file has about 1.5 KB.
std::string commitOfFiles(int count)
{
    // The number after "data" is the exact count of bytes that follow, here the 5 of "Files".
    // Whoever changes the message must change the number as well.
    std::string stream = "commit refs/heads/main\ncommitter Ada <ada@example.com> 1700000000 +0000\ndata 5\nFiles\n";
    for (int i = 0; i < count; ++i) {
        std::string content;
        for (int line = 0; line < 30; ++line)
            content += fmt::format("line {} of file {}: the kettle is descaled\n", line, i);
        stream += fmt::format(
            "M 100644 inline src/{}/file{}.txt\ndata {}\n{}\n", i / filesPerFolder, i, content.size(), content);
    }
    return stream;
}

} // namespace

Result<std::unique_ptr<CodeAgentDaemon>> CodeAgentDaemon::start(int fileCount, std::string_view script)
{
    // The constructor is private, which std::make_unique could not call.
    std::unique_ptr<CodeAgentDaemon> daemon(new CodeAgentDaemon);
    // As a provider the tool is broken, so that only runs use it.
    daemon->tools_.add("codex", { .script = fmt::format("[ \"$1\" = exec ] || exit 1\n{}", script) });
    std::filesystem::create_symlink(findProgram("git").value_or("/usr/bin/git"), daemon->tools_.path("git"));

    TRY(makeFolder(daemon->repository_, Access::Private));
    TRY(daemon->git({ "init", "--quiet", "--initial-branch=main" }));
    TRY(daemon->git({ "fast-import", "--quiet" }, commitOfFiles(fileCount)));
    // fast-import writes the commit and the branch but touches neither the index nor the working
    // tree. Without the reset, the folder would have no files and git would report all of them as
    // deleted.
    TRY(daemon->git({ "reset", "--quiet", "--hard" }));

    auto command = bridge(daemon->home(), { "--mode", "daemon", "--port", "0" });
    command.environment = daemon->environment();
    command.killDescendants = true; // tools that still run
    command.environment.push_back(fmt::format("ZELVIK_INTERNAL_SECRET={}", internalSecret));
    daemon->server_ = TRY(LocalServer::start(command));
    return daemon;
}

std::vector<std::string> CodeAgentDaemon::environment() const
{
    auto environment = tools_.environment();
    // Makes git ignore the configuration of the whole system, so that the settings of a machine
    // don't change the figures.
    environment.push_back("GIT_CONFIG_NOSYSTEM=1");
    return environment;
}

Result<> CodeAgentDaemon::git(std::vector<std::string> arguments, std::string input) const
{
    TRY(outputOf({ .program = "git",
        .arguments = std::move(arguments),
        .environment = environment(),
        .folder = repository_,
        .input = std::move(input),
        .inheritEnvironment = false }));
    return {};
}

Result<json::Value> CodeAgentDaemon::post(std::string_view path, json::Object body) const
{
    auto const reply = TRY(http::send(Context::background().withTimeout(60s),
        { .method = "POST", .url = server_->url(path), .body = json::encode(json::Value(std::move(body))) }));
    // Any status but 200 is an error with the reply's text. A reply of 200 must still hold valid
    // JSON, even where the caller drops the value, as discard() does.
    if (reply.status != 200)
        return fail("{}: HTTP {} {}", path, reply.status, reply.body);
    return json::decode(reply.body);
}

Result<std::string> CodeAgentDaemon::startRun() const
{
    auto const run = TRY(post("/code-agent/run",
        { { "Workspace", repository_.native() }, { "Task", "Descale the kettle" }, { "Cli", "codex" } }));
    return std::string(run.textAt("id"));
}

Result<> CodeAgentDaemon::attach(
    std::string const& run, std::function<Result<>(std::string_view piece)> const& onPiece) const
{
    // The time limit applies to the whole stream, so a run has to end within 60 seconds.
    TRY(http::send(Context::background().withTimeout(60s),
        { .url = server_->url("/code-agent/attach?runId=" + run), .onBody = onPiece }));
    return {};
}

Result<> CodeAgentDaemon::discard(std::string const& run) const
{
    TRY(post("/code-agent/discard", { { "RunID", run } }));
    return {};
}

} // namespace zelvik::bench
