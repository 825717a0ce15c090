/*
 * Builds what the coding tools' providers have in common: the folders below one root, the basic
 * description of a provider, and a log for tool output. The launcher, tasks and clock are held by
 * reference and must outlive this object. Each provider completes the description itself.
 */
#include "providers/tool_services.h"

#include "core/sanitize.h"

namespace zelvik::providers {

// Members are initialized in the order of their declaration, and root, workspace and attachments
// each build on earlier ones. Keep that order in the header.
ToolServices::ToolServices(ConfigStore const& config, std::string runnerId, launch::ToolLauncher& toolLauncher,
    builder::ToolNonces& nonces, Context const& lifetimeOfTools, Tasks& turns, Log& console, Log& diagnostics,
    Clock& time)
    : runnerID(std::move(runnerId))
    , localDataFolder(config.snapshot().local_data_dir)
    , root(localDataFolder / "ai-runtime/providers")
    , workspace(root / "workspace")
    , launcher(toolLauncher)
    , attachments(config, root / "attachments")
    , turnTools(nonces, workspace, diagnostics)
    , lifetime(lifetimeOfTools)
    , tasks(turns)
    , log(console, diagnostics)
    , clock(time)
{
}

Result<> ToolServices::createFolders() const
{
    for (auto const* name : { "workspace", "claude/config", "codex/home", "cursor/home", "opencode/config",
             "opencode/data", "opencode/cache" })
        TRY(within("create managed provider directory", makeFolder(root / name, Access::Private)));
    return {};
}

airuntimeprotocol::ProviderInstance ToolServices::managedProviderInstance(
    std::string const& cli, std::string provider, std::string label) const
{
    // Health starts as "unavailable", so a provider has to report success explicitly.
    return {
        .SchemaVersion = airuntimeprotocol::SchemaVersion,
        .ID = cli + "-desktop",
        .Provider = std::move(provider),
        .AdapterID = cli,
        .Transport = "local-cli",
        .Label = std::move(label),
        .RunnerID = runnerID,
        .Location = "desktop",
        .Capabilities = { .TextOutput = true,
            .Tools = true,
            .ImageInput = true,
            .Sessions = true,
            .Interrupt = true,
            .Approvals = true,
            .Questions = true },
        .Health = { .State = "unavailable", .CheckedAt = clock.now() },
    };
}

std::function<void(std::string_view line)> ToolServices::outputLog(std::string source)
{
    // The function refers to this object and must not be called after it is gone.
    return [this, source = std::move(source)](
               std::string_view line) { log("{}: {}", source, sanitizeManagedDiagnostic(line)); };
}

} // namespace zelvik::providers
