/*
 * Places the private folder below the data directory configured at the time of the call, and
 * reports a failed creation.
 */
#include "agentcli/chat_workspace.h"

namespace zelvik::agentcli {

Result<Path> chatCLIWorkspace(ConfigStore const& config)
{
    Path const folder = Path(config.snapshot().local_data_dir) / "chat-cli";
    TRY(within("create chat workspace", makeFolder(folder, Access::Private)));
    return folder;
}

} // namespace zelvik::agentcli
