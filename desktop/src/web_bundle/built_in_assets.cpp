#include "web_bundle/asset_table.h"

// .incbin embeds megabytes without slowing down the compiler.
asm(".pushsection .rodata\n"
    ".global zelvik_packed_assets\n"
    ".hidden zelvik_packed_assets\n"
    "zelvik_packed_assets: .incbin \"" ZELVIK_PACKED_ASSETS "\"\n"
    ".byte 0\n"
    ".popsection\n");
extern "C" char const zelvik_packed_assets[];

namespace zelvik {

AssetTable const& built_in_assets()
{
    static constexpr PackedAsset assets[] = {
#include "packed_assets.inc"
    };
    static constexpr AssetTable table(assets, zelvik_packed_assets);
    return table;
}

} // namespace zelvik
