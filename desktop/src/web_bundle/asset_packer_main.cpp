// Packs folders of web pages at build time: packed_assets.bin holds the compressed files, packed_assets.inc is their
// table, and packed_assets.d is the depfile.
//
//     pack_assets <output folder> <folder of pages>...
//
// Files in later folders override those in earlier ones. Missing folders are skipped.
#include "base/text.h"
#include "platform/files.h"
#include "web_bundle/brotli_text.h"

#include <fmt/format.h>
#include <map>
#include <set>
#include <span>

namespace zelvik {
namespace {

struct Pages {
    std::map<std::string, Path> files; // by request path
    std::set<Path> read;               // the files and folders for the depfile
};

void collect(Path const& folder, Pages& pages)
{
    Path existing = folder;
    while (!std::filesystem::exists(existing))
        existing = existing.parent_path(); // its mtime changes when the missing folder is created
    pages.read.insert(existing);
    if (existing != folder)
        return;
    for (auto const& entry : std::filesystem::recursive_directory_iterator(folder)) {
        pages.read.insert(entry.path());
        if (entry.is_regular_file())
            pages.files["/" + entry.path().lexically_relative(folder).generic_string()] = entry.path();
    }
}

std::string dependencies(Path const& output, std::set<Path> const& read)
{
    auto const escape = [](Path const& path) { return text::replaceAll(path.native(), " ", "\\ "); };
    std::string rule = escape(output) + ":";
    for (auto const& path : read)
        rule += " \\\n  " + escape(path);
    return rule + "\n";
}

// Leaves an unchanged file alone, so that it doesn't trigger a rebuild.
Result<> write_if_changed(Path const& path, std::string const& content)
{
    if (auto const old = readFile(path); old && *old == content)
        return {};
    return replaceFile(path, content, Access::Ordinary);
}

Result<> pack(Path const& output, std::span<char*> folders)
{
    Pages pages;
    for (auto const folder : folders)
        collect(folder, pages);

    std::string packed;
    std::string list;
    for (auto const& [name, path] : pages.files) {
        auto const content = TRY(readFile(path));
        auto const compressed = TRY(compress(content));
        list += fmt::format(
            "{{ {}, {}, {}, {} }},\n", text::quote(name), packed.size(), compressed.size(), content.size());
        packed += compressed;
    }
    TRY(write_if_changed(output / "packed_assets.bin", packed));
    TRY(write_if_changed(output / "packed_assets.inc", list));
    return write_if_changed(output / "packed_assets.d", dependencies(output / "packed_assets.inc", pages.read));
}

} // namespace
} // namespace zelvik

int main(int count, char** arguments)
{
    if (count < 3) {
        fmt::print(stderr, "usage: pack_assets <output folder> <folder of pages>...\n");
        return 2;
    }
    auto const packed = zelvik::pack(arguments[1], { arguments + 2, arguments + count });
    if (!packed)
        fmt::print(stderr, "pack_assets: {}\n", packed.error().text());
    return packed ? 0 : 1;
}
