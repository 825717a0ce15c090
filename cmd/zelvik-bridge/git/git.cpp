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
        auto const message = output.out + output.err;
        return fail(Error(fmt::format("exit status {}", output.exit.status))
                        .withDetail(GitFailure { std::string(text::trim(message)) }));
    }
    if (output.truncated)
        return fail("git wrote more than {} MiB", outputLimit >> 20);
    return std::move(output.out);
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
