#include "codeagent/subscription_export.h"

#include "base/text.h"
#include "launch/quoting.h"
#include "launch/wsl.h"

namespace zelvik::codeagent {
namespace {

struct CredentialFile {
    std::string_view cli;
    std::string_view folderVariable; // names the tool's folder, if it is not the default one
    std::string_view defaultFolder;  // in the home folder
    std::string_view file;
    std::string_view provider;
    std::string_view type;
};

constexpr CredentialFile credentialFiles[] = {
    { "claude", "CLAUDE_CONFIG_DIR", ".claude", ".credentials.json", "anthropic", "claude_credentials" },
    { "codex", "CODEX_HOME", ".codex", "auth.json", "openai", "codex_auth_json" },
};

} // namespace

Result<ExportedSubscription> readManagedSubscriptionCredential(
    Context const& context, launch::ToolLauncher const& launcher, launch::ManagedSetup const& setup)
{
    CredentialFile const& source = credentialFiles[setup.executable.CLI == "codex"];
    auto const configured = setup.environment.find(std::string(source.folderVariable));
    bool const hasFolder = configured != setup.environment.end() && !text::isBlank(configured->second);
    auto const& mode = setup.executable.Mode;

    std::string credential;
    if (mode.viaWSL) {
        auto const file = hasFolder
            ? launch::posixQuote(launch::cliExecutablePath(mode, fmt::format("{}/{}", configured->second, source.file)))
            : fmt::format("~/{}/{}", source.defaultFolder, source.file);
        // Not wslProbe(), which logs the output of a failed command: here that may be part of the credential.
        auto const output = run(context.withTimeout(std::chrono::seconds(8)),
            launcher.environment().command(
                "wsl.exe", launch::wslLoginArgv(launcher.environment(), mode.distro, "cat " + file)));
        if (!output || !output->exit.succeeded())
            return fail("could not read WSL subscription credentials");
        credential = text::trim(output->out);
    } else {
        Path const folder
            = hasFolder ? Path(configured->second) : Path(launcher.environment().value("HOME")) / source.defaultFolder;
        credential = TRY(readFile(folder / source.file));
    }
    if (text::isBlank(credential))
        return fail("the credential file is empty");
    return ExportedSubscription { std::string(source.provider), std::string(source.type), std::move(credential) };
}

} // namespace zelvik::codeagent
