// What the pages do with files and folders of this computer, always by the person's own choice. Each waits for the
// person or for the disk: not to be called on the window's thread. A failure's text is for the page as it stands.
#pragma once

#include "common/shell_window.h"

namespace zelvik {

// The kind is "file", "files" or "folder". No paths when the person cancelled.
Result<std::vector<std::string>> pick_path_dialog(
    ShellWindow&, std::string_view kind, std::optional<std::string> const& title, bool only_gguf);

// False when the person cancelled. What stood at the chosen place stays there until the new file is whole.
Result<bool> save_pdf_with_dialog(ShellWindow&, std::string_view suggested_name, std::string_view content);
std::string sanitize_pdf_file_name(std::string_view suggested_name);

Result<> open_local_folder(ShellWindow&, std::string_view path);

// The only resource is "diagnostics", the folder that the bridge's logs lie in. Answers what it has opened.
Result<std::string> open_bridge_resource(ShellWindow&, std::string_view resource_id, Result<Path> const& bridge_config);

} // namespace zelvik
