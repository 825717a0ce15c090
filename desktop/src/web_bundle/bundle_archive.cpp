#include "web_bundle/bundle_archive.h"

#include "web_bundle/relative_name.h"

#include <memory>
#include <zip.h>

namespace zelvik {
namespace {

using Archive = std::unique_ptr<zip_t, decltype(&zip_discard)>;
using Entry = std::unique_ptr<zip_file_t, decltype(&zip_fclose)>;

Result<Archive> open_archive(std::string_view bytes)
{
    zip_error_t error;
    zip_error_init(&error);
    std::unique_ptr<zip_error_t, decltype(&zip_error_fini)> const owner(&error, zip_error_fini);

    zip_source_t* const source = zip_source_buffer_create(bytes.data(), bytes.size(), 0, &error);
    if (!source)
        return fail("open zip: {}", zip_error_strerror(&error));
    Archive archive(zip_open_from_source(source, ZIP_RDONLY, &error), zip_discard);
    if (!archive) {
        zip_source_free(source);
        return fail("open zip: {}", zip_error_strerror(&error));
    }
    return archive;
}

Result<std::string> read_entry(zip_t* archive, zip_uint64_t index, std::size_t largest_file)
{
    Entry const entry(zip_fopen_index(archive, index, 0), zip_fclose);
    if (!entry)
        return fail("zip entry {}: {}", index, zip_strerror(archive));

    std::string content;
    char piece[64 << 10];
    while (auto const length = zip_fread(entry.get(), piece, sizeof piece)) {
        if (length < 0)
            return fail("read entry: {}", zip_error_strerror(zip_file_get_error(entry.get())));
        if (content.size() + std::size_t(length) > largest_file)
            return fail("read entry: larger than {} bytes", largest_file);
        content.append(piece, std::size_t(length));
    }
    return content;
}

Result<> extract_entry(zip_t* archive, zip_uint64_t index, Path const& destination, std::size_t largest_file)
{
    char const* const stored_name = zip_get_name(archive, index, ZIP_FL_ENC_RAW);
    if (!stored_name)
        return fail("zip entry {}: {}", index, zip_strerror(archive));
    std::string_view const name = stored_name;
    auto const inside = enclosed_name(name);
    if (!inside)
        return {};

    Path const output = destination / *inside;
    if (name.ends_with('/') || name.ends_with('\\'))
        return within("mkdir", makeFolder(output, Access::Ordinary));

    auto const content = TRY(read_entry(archive, index, largest_file));
    TRY(within("mkdir parent", makeFolder(output.parent_path(), Access::Ordinary)));
    if (std::error_code ignored; std::filesystem::is_directory(output, ignored))
        return fail("create: {} is a folder", output.native());
    return within("write", replaceFile(output, content, Access::Ordinary));
}

} // namespace

Result<> extract_bundle_zip(std::string_view bytes, Path const& destination, std::size_t largest_file)
{
    auto const archive = TRY(open_archive(bytes));
    auto const count = zip_get_num_entries(archive.get(), 0);
    for (zip_int64_t index = 0; index < count; ++index)
        TRY(extract_entry(archive.get(), zip_uint64_t(index), destination, largest_file));
    return {};
}

} // namespace zelvik
