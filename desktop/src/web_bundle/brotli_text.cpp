#include "web_bundle/brotli_text.h"

#include <brotli/decode.h>
#include <brotli/encode.h>

namespace zelvik {
namespace {

// Levels 10 and 11 are many times slower and save only a few percent.
constexpr int quality = 9;

template <class Char>
auto* bytes(Char* text)
{
    if constexpr (std::is_const_v<Char>)
        return reinterpret_cast<std::uint8_t const*>(text);
    else
        return reinterpret_cast<std::uint8_t*>(text);
}

} // namespace

Result<std::string> compress(std::string_view content)
{
    std::string compressed(BrotliEncoderMaxCompressedSize(content.size()), '\0');
    std::size_t size = compressed.size();
    if (!BrotliEncoderCompress(quality, BROTLI_DEFAULT_WINDOW, BROTLI_MODE_GENERIC, content.size(),
            bytes(content.data()), &size, bytes(compressed.data())))
        return fail("the content can't be compressed");
    compressed.resize(size);
    return compressed;
}

Result<std::string> decompress(std::string_view compressed, std::size_t size)
{
    std::string content(size, '\0');
    std::size_t written = size;
    if (BrotliDecoderDecompress(compressed.size(), bytes(compressed.data()), &written, bytes(content.data()))
            != BROTLI_DECODER_RESULT_SUCCESS
        || written != size)
        return fail("the content is damaged");
    return content;
}

} // namespace zelvik
