// Test helpers that build bundles and manifests.
#pragma once

#include "base/crypto.h"
#include "common/service_addresses.h"
#include "platform/files.h"
#include "web_bundle/bundle_manifest.h"

#include <fstream>
#include <gtest/gtest.h>
#include <zip.h>

namespace zelvik::testing {

using Files = std::vector<std::pair<std::string, std::string>>; // entry names and contents

// The smallest valid bundle.
inline Files site(std::string const& text = "hello")
{
    // The page refers to its script with a leading slash and a query, while the entry is plain
    // "_nuxt/entry.js". Different texts give archives with different digests.
    return { { "index.html", "<!doctype html><script src=\"/_nuxt/entry.js?v=3\"></script>" + text },
        { "_nuxt/entry.js", "run()" } };
}

// The entry named `link` becomes a symbolic link; its content is the target.
inline std::string zip(Files const& files, std::string_view link = {})
{
    zip_source_t* const bytes = zip_source_buffer_create(nullptr, 0, 0, nullptr);
    zip_source_keep(bytes); // zip_close() would free it
    zip_t* const archive = zip_open_from_source(bytes, ZIP_TRUNCATE, nullptr);
    for (auto const& [name, content] : files) {
        // The final 0 leaves ownership of the bytes with `files`. libzip reads them only in
        // zip_close(), so they must not change or go away before that.
        auto const index = zip_file_add(
            archive, name.c_str(), zip_source_buffer(archive, content.data(), content.size(), 0), ZIP_FL_ENC_UTF_8);
        EXPECT_GE(index, 0) << name << ": " << zip_strerror(archive);
        // The upper 16 bits hold the Unix mode: 0120000 marks a symbolic link and 0777 is its
        // permissions.
        if (name == link)
            zip_file_set_external_attributes(archive, zip_uint64_t(index), 0, ZIP_OPSYS_UNIX, 0120777u << 16);
    }
    // The archive is written into the buffer here, so its size can't be asked for earlier.
    EXPECT_EQ(zip_close(archive), 0);

    zip_stat_t status;
    zip_source_stat(bytes, &status);
    std::string packed(status.size, '\0');
    zip_source_open(bytes);
    EXPECT_EQ(zip_source_read(bytes, packed.data(), packed.size()), zip_int64_t(packed.size()));
    zip_source_close(bytes);
    // Drops the reference that zip_source_keep() added.
    zip_source_free(bytes);
    return packed;
}

// A manifest that this shell accepts.
inline BundleManifest manifest_of(std::string version, std::string const& archive)
{
    // Digest and size come from the given archive, so a download of exactly these bytes passes
    // both checks. Tests change single fields afterwards to make a manifest invalid.
    return { .schemaVersion = 2,
        .version = version,
        .url = fmt::format("https://{}/desktop-bundle/v2/{}.zip", TRUSTED_BUNDLE_HOST, version),
        .released = "2026-03-14",
        .sourceRevision = "abc123",
        .sha256 = crypto::sha256Hex(archive),
        .sizeBytes = archive.size(),
        .requirements = { .minimumShellVersion = "1.0.80", .minimumShellProtocol = 2, .maximumShellProtocol = 2 } };
}

inline void write_files(Path const& folder, Files const& files)
{
    for (auto const& [name, content] : files) {
        Path const path = folder / name;
        // An output stream doesn't create missing folders. A failed assertion leaves only this
        // helper, not the test that called it.
        ASSERT_TRUE(makeFolder(path.parent_path(), Access::Ordinary));
        ASSERT_TRUE(std::ofstream(path, std::ios::binary) << content);
    }
}

} // namespace zelvik::testing
