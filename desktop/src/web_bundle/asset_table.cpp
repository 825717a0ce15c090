#include "web_bundle/asset_table.h"

#include "base/percent.h"
#include "web_bundle/brotli_text.h"
#include "web_bundle/media_types.h"

#include <algorithm>

namespace zelvik {

Result<Asset> AssetTable::resolve(std::string_view key) const
{
    if (key.ends_with('/'))
        key.remove_suffix(1);
    auto name = text::percentDecode(key);
    if (name.empty())
        name = "index.html";
    else if (name.starts_with('/'))
        name.erase(0, 1);

    for (auto const& path :
        { "/" + name, "/" + name + ".html", "/" + name + "/index.html", std::string("/index.html") }) {
        if (auto const* asset = find(path)) {
            auto content = TRY(within(path, decompress({ packed_ + asset->offset, asset->packed_size }, asset->size)));
            auto const type = media_type_of_asset(name, content);
            return Asset { type, std::move(content) };
        }
    }
    return fail(Error("no such asset", Cause::NotFound));
}

PackedAsset const* AssetTable::find(std::string_view path) const
{
    auto const found = std::ranges::lower_bound(assets_, path, {}, &PackedAsset::path);
    return found != assets_.end() && found->path == path ? &*found : nullptr;
}

} // namespace zelvik
