// Packs folders of web pages for the program: packed_assets.bin holds the compressed files, packed_assets.inc lists
// them, and packed_assets.d tells the build what was read.
//
//     pack_assets <output folder> <folder of pages>...
//
// A file of a later folder takes the place of an earlier one's. A folder that doesn't exist holds no files.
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
    std::map<std::string, Path> files; // by the path that a page asks for
    std::set<Path> read;               // files and folders: when one changes, so does what is packed
};

void collect(Path const& folder, Pages& pages)
{
    Path there = folder;
    while (!std::filesystem::exists(there))
        there = there.parent_path(); // it changes when the missing folder is made
    pages.read.insert(there);
    if (there != folder)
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

// What didn't change keeps its time, and nothing is built from it again.
Result<> update(Path const& path, std::string const& content)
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
    TRY(update(output / "packed_assets.bin", packed));
    TRY(update(output / "packed_assets.inc", list));
    return update(output / "packed_assets.d", dependencies(output / "packed_assets.inc", pages.read));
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
