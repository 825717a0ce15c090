// File dialogs and folder commands for the pages. They block on the user or the disk: don't call them on the UI thread.
// Error texts are returned to the page unchanged.
#pragma once

#include "common/shell_window.h"

namespace zelvik {

// `kind` is "file", "files" or "folder". Returns no paths if the user cancelled.
Result<std::vector<std::string>> pick_path_dialog(ShellWindow&, std::string_view kind,
    std::optional<std::string> const& title, bool only_gguf, Path const& start = {});

// Returns false if the user cancelled. An existing file is replaced atomically.
Result<bool> save_pdf_with_dialog(ShellWindow&, std::string_view suggested_name, std::string_view content);
std::string sanitize_pdf_file_name(std::string_view suggested_name);

// The same for a Word, Excel or PowerPoint file. The name says which it is.
Result<bool> save_office_file_with_dialog(ShellWindow&, std::string_view suggested_name, std::string_view content);

Result<> open_local_folder(ShellWindow&, std::string_view path);

// The only resource is "diagnostics", the bridge's log folder. Returns the opened path.
Result<std::string> open_bridge_resource(ShellWindow&, std::string_view resource_id, Result<Path> const& bridge_config);

} // namespace zelvik
