#include "git/git.h"

#include "base/text.h"
#include "core/sanitize.h"
#include "platform/child_process.h"
#include "platform/system.h"

#include <re2/re2.h>

namespace zelvik::git {

namespace {

constexpr std::size_t outputLimit = 256 << 20;

struct GitFailure {
    std::string message;
};

Error failureOf(Exit exit, std::string_view message)
{
    return Error(fmt::format("exit status {}", exit.status))
        .withDetail(GitFailure { std::string(text::trim(message)) });
}

} // namespace

Result<std::string> gitRun(Context const& context, Path const& folder, std::vector<std::string> arguments)
{
    return gitRunEnv(context, folder, {}, std::move(arguments));
}

Result<std::string> gitRunEnv(
    Context const& context, Path const& folder, GitOptions const& options, std::vector<std::string> arguments)
{
    auto output = TRY(run(context,
        { .program = "git",
            .arguments = std::move(arguments),
            .environment = options.environment,
            .folder = folder,
            .input = options.input },
        outputLimit));
    if (!output.exit.succeeded()) {
        TRY(context.check());
        return fail(failureOf(output.exit, output.out + output.err));
    }
    if (output.truncated)
        return fail("git wrote more than {} MiB", outputLimit >> 20);
    return std::move(output.out);
}

Result<> gitStream(Context const& context, Path const& folder, std::vector<std::string> arguments,
    std::function<void(std::string_view)> const& onOutput)
{
    std::string message;
    auto const keepMessage = [&](std::string_view piece) { message += text::firstBytes(piece, 4096 - message.size()); };
    auto const git = TRY(ChildProcess::start({ .program = "git", .arguments = std::move(arguments), .folder = folder },
        { .onOutputBytes = onOutput, .onErrorBytes = keepMessage }));
    if (auto const exit = TRY(git->wait(context)); !exit.succeeded())
        return fail(failureOf(exit, message));
    return {};
}

std::string gitMessage(Error const& error)
{
    auto const* failure = error.detail<GitFailure>();
    return failure && !failure->message.empty() ? failure->message : error.text();
}

Error withGitMessage(Error const& error)
{
    auto const* failure = error.detail<GitFailure>();
    return failure ? Error(fmt::format("{} ({})", error.text(), failure->message)) : error;
}

std::vector<std::string> const& nonInteractiveEnvironment()
{
    static std::vector<std::string> const environment { "GIT_TERMINAL_PROMPT=0", "GCM_INTERACTIVE=Never",
        "SSH_ASKPASS_REQUIRE=never" };
    return environment;
}

Result<> limitGitSearch(Path const& folder)
{
    constexpr char name[] = "GIT_CEILING_DIRECTORIES";
    auto const others = environment(name);
    return setEnvironment(name, folder.native() + (others.empty() ? "" : ":" + others));
}

std::string sanitizeCodeAgentGitDiagnostic(std::string_view message)
{
    static RE2 const url(R"re((?i)(?:https?|ssh|git)://[^\s'"]+)re", RE2::Latin1);
    std::string result(message);
    RE2::GlobalReplace(&result, url, "[repository URL]");
    return sanitizeManagedDiagnostic(result);
}

} // namespace zelvik::git
