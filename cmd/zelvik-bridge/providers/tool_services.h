// What the providers of the four coding tools share.
#pragma once

#include "base/tasks.h"
#include "core/diagnostic_log.h"
#include "providers/attachments.h"
#include "providers/posture_filter.h"
#include "providers/turn_tools.h"

namespace zelvik::providers {

struct ToolServices {
    ToolServices(ConfigStore const&, std::string runnerID, launch::ToolLauncher&, builder::ToolNonces&,
        Context const& lifetime, Tasks&, Log& console, Log& diagnostics, Clock&);

    // Creates the tools' private folders. They keep sign-ins and sessions across restarts.
    Result<> createFolders() const;

    // What the four descriptions have in common, with the capabilities that all tools have.
    airuntimeprotocol::ProviderInstance managedProviderInstance(
        std::string const& cli, std::string provider, std::string label) const;

    // Logs what a tool writes to its standard error, without secrets and paths.
    std::function<void(std::string_view line)> outputLog(std::string source);

    std::string const runnerID;
    Path const localDataFolder;
    Path const root;      // of the private folders
    Path const workspace; // the tools work here unless a turn names another folder
    launch::ToolLauncher& launcher;
    managedAttachmentLoader const attachments;
    TurnTools const turnTools;
    Context const lifetime; // of the tools' processes and turns
    Tasks& tasks;
    ManagedRuntimeLog log;
    Clock& clock;
    Rules rules = permission::defaultRuleset; // for the permission requests of chats
};

} // namespace zelvik::providers
