#include "containers/project_clones.h"

#include "base/crypto.h"
#include "base/text.h"
#include "git/remote_url.h"
#include "git/transfer.h"
#include "git/workspace.h"

namespace zelvik::containers {

namespace {

// The token travels as an HTTP header, which git doesn't save anywhere. Only the repository's host gets it: the
// repository itself can name others, for Git LFS.
git::GitOptions withToken(std::string_view repoURL, std::string_view token)
{
    auto environment = git::nonInteractiveEnvironment();
    environment.insert(environment.end(),
        { "GIT_CONFIG_COUNT=1", fmt::format("GIT_CONFIG_KEY_0=http.{}.extraHeader", git::hostAddress(repoURL)),
            "GIT_CONFIG_VALUE_0=Authorization: Basic " + crypto::base64(fmt::format("x-access-token:{}", token)) });
    return { .environment = std::move(environment) };
}

// The line of git's output that tells why it failed.
std::string causeOf(Error const& error)
{
    auto const message = git::gitMessage(error);
    auto cause = text::firstLine(message);
    for (auto const line : text::split(message, '\n')) {
        if (line.starts_with("fatal: ") || line.starts_with("error: ")) {
            cause = line;
            break;
        }
    }
    return git::sanitizeCodeAgentGitDiagnostic(cause);
}

// Runs git with the token.
class Remote {
public:
    Remote(Context const& context, std::string_view repoURL, std::string_view token)
        : context_(context)
        , options_(withToken(repoURL, token))
    {
    }

    // `command` is what an error calls it.
    Result<> run(Path const& folder, std::string_view command, std::vector<std::string> arguments) const
    {
        return outcome(command, git::transfer(context_, folder, options_, std::move(arguments)));
    }

    Result<> checkout(Path const& folder, std::string const& branch) const
    {
        return outcome("checkout " + branch, git::replaceFiles(folder, "checkout", { branch, "--" }, options_));
    }

    Result<> clone(std::string const& url, std::string const& branch, Path const& folder) const
    {
        return outcome("clone", git::clone(context_, options_, url, branch, folder));
    }

private:
    Result<> outcome(std::string_view command, Result<> const& done) const
    {
        if (done)
            return {};
        TRY(context_.check());
        return fail("git {} failed: {}", command, causeOf(done.error()));
    }

    Context const& context_;
    git::GitOptions const options_;
};

Result<> update(Remote const& remote, std::string const& branch, Path const& folder)
{
    TRY(remote.run(folder, "fetch", { "fetch", "--progress", "origin", "--prune" }));
    if (branch.empty())
        return {};
    TRY(remote.checkout(folder, branch));
    auto const tip = "origin/" + branch;
    return remote.run(folder, "reset --hard " + tip, { "reset", "--hard", tip, "--" });
}

} // namespace

Result<Path> WorkspaceManager::CloneOrUpdate(
    Context const& context, std::string const& repoURL, std::string const& branch, std::string const& token)
{
    if (git::isUnsafeName(repoURL))
        return fail("the repository address is not valid");
    if (git::isUnsafeName(branch))
        return fail("branch name {} is not valid", text::quote(branch));
    TRY(within("create workspaces dir", makeFolder(root_, Access::Private)));
    auto const name = git::repoSlug(text::trim(repoURL));
    auto const operation = TRY(clones_.acquire(context, name));
    auto const folder = root_ / name;
    Remote const remote(context, repoURL, token);
    std::error_code failure;
    if (!std::filesystem::exists(folder / ".git", failure))
        TRY(remote.clone(repoURL, branch, folder));
    else if (!git::isCheckoutOf(context, folder, repoURL))
        return fail("the folder {} belongs to another repository", text::quote(name));
    else
        TRY(update(remote, branch, folder));
    return folder;
}

} // namespace zelvik::containers
