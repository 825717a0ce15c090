#include "hub/left_files.h"

#include "agentcli/codex_last_message.h"
#include "agentcli/project_plugin.h"
#include "launch/subscription_credential.h"
#include "lifecycle/interview_route.h"
#include "platform/system.h"
#include "runs/chat_images.h"
#include "toolcontext/process_context.h"

namespace zelvik {

void removeLeftFiles(Path const& dataFolder)
{
    removeLeftPaths(temporaryFolder(),
        { launch::subscriptionFolderPrefix, lifecycle::scratchFolderPrefix, agentcli::pluginFolderPrefix });

    // The folders in which coding tools work.
    std::vector<Path> folders { dataFolder / "chat-cli", dataFolder / "ai-runtime/providers/workspace" };
    std::error_code missing;
    for (auto const& worktree : std::filesystem::directory_iterator(dataFolder / "worktrees", missing))
        folders.push_back(worktree.path());
    for (auto const& folder : folders)
        removeLeftPaths(folder, { runs::imageFilePrefix, agentcli::lastMessagePrefix, toolcontext::contextFilePrefix });
}

} // namespace zelvik
