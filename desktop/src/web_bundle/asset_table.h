// The web pages that are built into the program: a table from a request's path to the compressed bytes of one file.
#pragma once

#include "base/result.h"

#include <span>
#include <string>
#include <string_view>

namespace zelvik {

struct PackedAsset {
    std::string_view path; // "/capture/index.html"
    std::size_t offset;    // of its compressed bytes
    std::size_t packed_size;
    std::size_t size;
};

struct Asset {
    std::string_view media_type;
    std::string content;
};

class AssetTable {
public:
    // `assets` must be sorted by path. Both arguments must outlive the table.
    constexpr AssetTable(std::span<PackedAsset const> assets, char const* packed)
        : assets_(assets)
        , packed_(packed)
    {
    }

    // Decodes percent-escapes. "/docs" also finds "/docs.html" and "/docs/index.html", and an unknown path falls back
    // to the index page. Fails with Cause::NotFound if that is missing too.
    Result<Asset> resolve(std::string_view key) const;

    std::span<PackedAsset const> assets() const { return assets_; }

private:
    PackedAsset const* find(std::string_view path) const;

    std::span<PackedAsset const> assets_;
    char const* packed_;
};

// The build output of ui/zelvik, plus the fallback files in pages/ that it doesn't replace.
AssetTable const& built_in_assets();

} // namespace zelvik
