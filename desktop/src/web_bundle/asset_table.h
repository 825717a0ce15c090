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
    // The assets are in the order of their paths. Both must outlive the table.
    constexpr AssetTable(std::span<PackedAsset const> assets, char const* packed)
        : assets_(assets)
        , packed_(packed)
    {
    }

    // As the pages ask: percent-escapes are decoded, "/docs" also finds "/docs.html" and "/docs/index.html", and what
    // isn't there at all is answered with the index page. Cause::NotFound when that is missing too.
    Result<Asset> resolve(std::string_view key) const;

    std::span<PackedAsset const> assets() const { return assets_; }

private:
    PackedAsset const* find(std::string_view path) const;

    std::span<PackedAsset const> assets_;
    char const* packed_;
};

// The pages of ui/zelvik as they were when the program was built, over the few fixed ones in the folder pages/.
AssetTable const& built_in_assets();

} // namespace zelvik
