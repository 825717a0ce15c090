// The folder in which coding tools work when they have no project: in chats and in terminals.
#pragma once

#include "core/config_file.h"
#include "platform/files.h"

namespace zelvik::agentcli {

// Created if missing. All turns share it, so name files in it at random.
Result<Path> chatCLIWorkspace(ConfigStore const&);

} // namespace zelvik::agentcli
