#include "git/transfer.h"

#include "base/text.h"
#include "git/git_command.h"
#include "platform/temporary_path.h"

#include <atomic>

namespace zelvik::git {

using namespace std::chrono_literals;

namespace {

constexpr std::size_t messageLimit = 64 << 10;

// What git writes, as a terminal would show it: each step of the progress replaces the one before.
class Message {
public:
    void add(std::string_view piece)
    {
        for (char const c : piece) {
            if (c == '\n')
                endLine();
            else if (c == '\r')
                line_.clear();
            else if (line_.size() < messageLimit)
                line_ += c;
        }
    }

    std::string take()
    {
        endLine();
        return std::move(text_);
    }

private:
    void endLine()
    {
        bool const isProgress = text::trim(line_).ends_with(", done.") || line_.starts_with("remote: Total ")
            || line_.starts_with("Total ") || line_.starts_with("Delta compression using ");
        if (!isProgress)
            text_ += line_ + '\n';
        if (text_.size() > messageLimit) // the cause is at the end
            text_.erase(0, text_.size() - messageLimit);
        line_.clear();
    }

    std::string line_, text_;
};

} // namespace

Result<> transfer(Context const& context, Path const& folder, GitOptions const& options,
    std::vector<std::string> arguments, Duration silence)
{
    auto command = TRY(gitCommand(context, folder, options, std::move(arguments)));
    command.environment.emplace_back("GIT_LFS_FORCE_PROGRESS=1"); // it downloads files while git waits for it

    Message message;
    std::atomic<SteadyTime> lastOutput = SteadyClock::now();
    auto const onOutput = [&](std::string_view piece) {
        lastOutput = SteadyClock::now();
        message.add(piece);
    };
    auto const git = TRY(ChildProcess::start(command, { .onOutputBytes = onOutput, .onErrorBytes = onOutput }));
    while (!context.ended() && lastOutput.load() + silence > SteadyClock::now()) {
        if (auto const exit = git->wait(context.withDeadline(lastOutput.load() + silence)))
            return exit->succeeded() ? Result<>() : fail(failureOf(*exit, message.take()));
    }
    git->terminate(); // it removes its lock files
    (void)git->wait(Context::background().withTimeout(2s));
    TRY(context.check());
    return fail(Error("nothing was received for too long", Cause::DeadlineExceeded));
}

Result<> replaceFiles(
    Path const& folder, std::string command, std::vector<std::string> arguments, GitOptions const& options)
{
    arguments.insert(arguments.begin(), { std::move(command), "--progress" });
    return transfer(Context::background(), folder, options, std::move(arguments));
}

Result<> clone(Context const& context, GitOptions const& options, std::string const& url, std::string const& branch,
    Path const& folder, Duration silence)
{
    std::error_code failure;
    bool const isFree = !std::filesystem::exists(std::filesystem::symlink_status(folder, failure))
        || std::filesystem::is_empty(folder, failure);
    if (!isFree)
        return fail("the folder {} exists already and is not empty", text::quote(folder.filename().native()));

    // A folder for each attempt: git works on for a while in that of a bridge that was killed.
    auto const prefix = fmt::format(".{}.zelvik-clone", folder.filename().native());
    removeLeftPaths(folder.parent_path(), { prefix });
    auto const attempt = TRY(TemporaryPath::createFolder((folder.parent_path() / prefix).native()));
    auto const unfinished = attempt.path() / folder.filename();
    std::vector<std::string> arguments { "clone", "--progress", "--no-local" }; // a local copy has no progress
    if (!branch.empty())
        arguments.insert(arguments.end(), { "--branch", branch });
    arguments.insert(arguments.end(), { "--", url, unfinished.native() });
    auto const cloned = transfer(context, {}, options, std::move(arguments), silence);
    if (cloned) {
        std::filesystem::rename(unfinished, folder, failure);
        if (failure)
            return fail("{}", failure.message());
    }
    return cloned;
}

// One remote after the other, because git reports no progress when it fetches from several.
Result<> fetchAll(Context const& context, Path const& folder, Duration silence)
{
    auto const remotes = TRY(gitRun(context, folder, { "remote" }));
    Result<> result;
    for (auto const line : text::split(remotes, '\n')) {
        std::string const name(text::trim(line));
        auto const isSkipped = [&] {
            return text::trim(gitRun(context, folder,
                       { "config", "--type=bool", "--get", fmt::format("remote.{}.skipFetchAll", name) })
                                  .value_or(""))
                == "true";
        };
        if (name.empty() || isSkipped())
            continue;
        auto const fetched = transfer(context, folder, { .environment = nonInteractiveEnvironment() },
            { "fetch", "--progress", "--prune", "--", name }, silence);
        if (!fetched)
            result = fetched;
        if (!fetched && fetched.error().is(Cause::DeadlineExceeded))
            break; // without a connection, each remote would take as long
    }
    return result;
}

} // namespace zelvik::git
