#include "permission/approval_signals.h"

#include "base/text.h"

namespace zelvik::permission {

permissionSignals approvalSignals(airuntimeprotocol::ApprovalEvent const& approval, std::string const& folder)
{
    // The command that is shown may lack the part that matters.
    if (auto const command = text::firstNonBlank({ approval.FullCommand, approval.Command }); !command.empty())
        return deriveSignals("Bash", { { "command", command }, { "workdir", approval.WorkingDirectory } }, folder);

    auto const action = text::toLower(text::trim(approval.Action));
    // An MCP tool changes no files, whatever its name and its "path" are about.
    bool const isFileChange = !action.starts_with("mcp__")
        && (!approval.Paths.empty() || action.contains("file") || action.contains("write") || action.contains("edit"));
    if (!isFileChange)
        return deriveSignals(text::firstNonBlank({ approval.Action, "Runtime permission" }),
            { { "path", approval.WorkingDirectory } }, folder);
    if (approval.Paths.empty())
        return deriveSignals("Write", { { "path", folder } }, folder);

    // Claude Code also asks before it reads a file, and then names its tool.
    return deriveSignals(isReadOnlyTool(approval.Action) ? approval.Action : "Write",
        { { "paths", json::Array(approval.Paths.begin(), approval.Paths.end()) } }, folder);
}

} // namespace zelvik::permission
