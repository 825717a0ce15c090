#include "web_bundle/bundle_archive.h"

#include "web_bundle/relative_name.h"

#include <cerrno>
#include <fstream>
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

std::string last_system_error()
{
    return std::generic_category().message(errno);
}

class Extraction {
public:
    Extraction(zip_t* archive, Path const& destination, std::uint64_t size_limit)
        : archive_(archive)
        , destination_(destination)
        , size_limit_(size_limit)
    {
    }

    Result<> extract(zip_uint64_t index)
    {
        char const* const stored_name = zip_get_name(archive_, index, ZIP_FL_ENC_RAW);
        if (!stored_name)
            return fail("zip entry {}: {}", index, zip_strerror(archive_));
        std::string_view const name = stored_name;
        auto const inside = resolve_name_within(name);
        if (!inside)
            return {};

        Path const output = destination_ / *inside;
        if (name.ends_with('/') || name.ends_with('\\'))
            return within("mkdir", makeFolder(output, Access::Ordinary));
        TRY(within("mkdir parent", makeFolder(output.parent_path(), Access::Ordinary)));
        return write_file(index, output);
    }

private:
    Result<> write_file(zip_uint64_t index, Path const& output)
    {
        Entry const entry(zip_fopen_index(archive_, index, 0), zip_fclose);
        if (!entry)
            return fail("zip entry {}: {}", index, zip_strerror(archive_));
        std::ofstream file(output, std::ios::binary);
        if (!file)
            return fail("create: {}", last_system_error());

        char buffer[64 << 10];
        while (auto const length = zip_fread(entry.get(), buffer, sizeof buffer)) {
            if (length < 0)
                return fail("read entry: {}", zip_error_strerror(zip_file_get_error(entry.get())));
            size_ += std::uint64_t(length);
            if (size_ > size_limit_)
                return fail("read entry: the archive unpacks to more than {} bytes", size_limit_);
            if (!file.write(buffer, length))
                return fail("write: {}", last_system_error());
        }
        file.close();
        if (!file)
            return fail("write: {}", last_system_error());
        return {};
    }

    zip_t* const archive_;
    Path const& destination_;
    std::uint64_t const size_limit_;
    std::uint64_t size_ = 0; // total bytes extracted
};

} // namespace

Result<> extract_bundle_zip(std::string_view bytes, Path const& destination, std::uint64_t size_limit)
{
    auto const archive = TRY(open_archive(bytes));
    Extraction extraction(archive.get(), destination, size_limit);
    auto const count = zip_get_num_entries(archive.get(), 0);
    for (zip_int64_t index = 0; index < count; ++index)
        TRY(extraction.extract(zip_uint64_t(index)));
    return within("write", syncFolder(destination));
}

} // namespace zelvik
