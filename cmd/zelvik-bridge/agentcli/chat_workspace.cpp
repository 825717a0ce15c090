#include "agentcli/chat_workspace.h"

namespace zelvik::agentcli {

Result<Path> chatCLIWorkspace(ConfigStore const& config)
{
    Path const folder = Path(config.snapshot().local_data_dir) / "chat-cli";
    TRY(within("create chat workspace", makeFolder(folder, Access::Ordinary)));
    return folder;
}

} // namespace zelvik::agentcli
