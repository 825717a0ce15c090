#include "lib/dialogs.h"

#include "base/text.h"
#include "lib/bridge/bridge_config.h"
#include "platform/system.h"

namespace zelvik {

constexpr std::size_t max_file_size = 64 << 20;
constexpr std::size_t max_name_length = 120; // characters, without the extension

// A kind of file that pages may save.
struct SavedKind {
    std::string_view name; // in messages
    std::string_view filter;
    std::string_view extension;
    std::string_view first_bytes;
};
constexpr SavedKind PDF { "PDF", "PDF document", ".pdf", "%PDF-" };
constexpr SavedKind OFFICE_KINDS[] = {
    { "Word document", "Word document", ".docx", "PK\x03\x04" },
    { "spreadsheet", "Excel workbook", ".xlsx", "PK\x03\x04" },
    { "presentation", "PowerPoint presentation", ".pptx", "PK\x03\x04" },
};

static bool has_extension(std::string_view name, std::string_view extension)
{
    return name.size() >= extension.size()
        && text::equalsIgnoringCase(name.substr(name.size() - extension.size()), extension);
}

Result<std::vector<std::string>> pick_path_dialog(ShellWindow& window, std::string_view kind,
    std::optional<std::string> const& title, bool only_gguf, Path const& start)
{
    if (kind != "file" && kind != "files" && kind != "folder")
        return fail("path kind must be file, files or folder");
    std::optional<ShellWindow::FileFilter> filter;
    if (only_gguf)
        filter = { "GGUF model", { "gguf" } };
    auto const chosen = TRY(within("pick_paths",
        window.pick_paths(
            title.value_or("Select a path"), kind == "folder", kind == "files", std::move(filter), start)));

    std::vector<std::string> paths;
    for (auto const& path : chosen) {
        if (text::isValidUtf8(path.native())) // others can't be sent as JSON
            paths.push_back(path);
    }
    return paths;
}

static std::string sanitize_file_name(std::string_view suggested, std::string_view extension)
{
    if (auto const separator = suggested.find_last_of("/\\"); separator != std::string_view::npos)
        suggested.remove_prefix(separator + 1);
    suggested = text::trim(suggested);
    if (has_extension(suggested, extension))
        suggested.remove_suffix(extension.size());

    std::string kept;
    for (std::size_t count = 0; !suggested.empty() && count < max_name_length;) {
        char32_t const character = text::takeCharacter(suggested);
        bool const is_control = character < 0x20 || (character >= 0x7f && character < 0xa0);
        if (is_control || std::u32string_view(U"\"*:<>?|").contains(character))
            continue;
        text::appendCharacter(kept, character);
        ++count;
    }

    auto const first = kept.find_first_not_of(" .");
    if (first == std::string::npos)
        return fmt::format("document{}", extension);
    return fmt::format("{}{}", kept.substr(first, kept.find_last_not_of(" .") + 1 - first), extension);
}

std::string sanitize_pdf_file_name(std::string_view suggested)
{
    return sanitize_file_name(suggested, PDF.extension);
}

static Result<bool> save_with_dialog(
    ShellWindow& window, SavedKind const& kind, std::string_view suggested_name, std::string_view content)
{
    if (content.size() > max_file_size)
        return fail("{} is too large to save", kind.name);
    if (!content.starts_with(kind.first_bytes))
        return fail("{} payload is invalid", kind.name);

    auto const chosen
        = window.pick_save_path(fmt::format("Save {}", kind.name), sanitize_file_name(suggested_name, kind.extension),
            ShellWindow::FileFilter { std::string(kind.filter), { std::string(kind.extension.substr(1)) } });
    if (!chosen)
        return fail("The {} save dialog did not complete", kind.name);
    if (!*chosen)
        return false;
    Path const& file = **chosen;
    if (!text::equalsIgnoringCase(file.extension().native(), kind.extension))
        return fail("The selected file must use the {} extension", kind.extension);
    if (!replaceFile(file, content, Access::Ordinary))
        return fail("Could not save the {}", kind.name);
    return true;
}

Result<bool> save_pdf_with_dialog(ShellWindow& window, std::string_view suggested_name, std::string_view content)
{
    return save_with_dialog(window, PDF, suggested_name, content);
}

Result<bool> save_office_file_with_dialog(
    ShellWindow& window, std::string_view suggested_name, std::string_view content)
{
    auto const name = text::trim(suggested_name);
    for (auto const& kind : OFFICE_KINDS) {
        if (has_extension(name, kind.extension))
            return save_with_dialog(window, kind, name, content);
    }
    return fail("only Word, Excel and PowerPoint files can be saved");
}

Result<> open_local_folder(ShellWindow& window, std::string_view path)
{
    Path const folder = text::trim(path);
    if (std::error_code ignored; !folder.is_absolute() || !std::filesystem::is_directory(folder, ignored))
        return fail("choose an existing local folder");
    return within("open local folder", window.open_external(folder));
}

Result<std::string> open_bridge_resource(
    ShellWindow& window, std::string_view resource_id, Result<Path> const& bridge_config)
{
    if (resource_id != "diagnostics")
        return fail("unknown bridge resource");
    auto const config = TRY(read_bridge_config(bridge_config));
    auto const written = config.textAt("local_data_dir");
    Path const data
        = text::trim(written).empty() ? TRY(localDataFolder()) / "Zelvik" / "data" : Path(std::string(written));
    if (!data.is_absolute()) // the bridge refuses it too
        return fail("local_data_dir in config.json must be an absolute path");
    Path const logs = data / "logs";
    auto const name = text::toValidUtf8(logs);
    TRY(within("create diagnostics folder " + name, makeFolder(logs, Access::Private)));
    TRY(within("open diagnostics folder", window.open_external(logs)));
    return name;
}

} // namespace zelvik
