#include "embeddings/embedding_vector.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace zelvik::embeddings {

static_assert(std::endian::native == std::endian::little, "vectors are stored as they are in memory");

Result<std::string> encodeLocalVector(std::span<float const> vector)
{
    if (vector.empty())
        return fail("empty embedding vector");
    if (!std::ranges::all_of(vector, [](float number) { return std::isfinite(number); }))
        return fail("embedding vector contains a non-finite value");
    return std::string(reinterpret_cast<char const*>(vector.data()), vector.size_bytes());
}

Result<> decodeLocalVector(std::string_view bytes, std::int64_t dimensions, EmbeddingVector& numbers)
{
    auto const count = bytes.size() / sizeof(float);
    if (count == 0 || bytes.size() % sizeof(float) != 0 || std::cmp_not_equal(count, dimensions))
        return fail("vector byte length {} does not match {} dimensions", bytes.size(), dimensions);
    auto const start = numbers.size();
    numbers.resize(start + count);
    std::memcpy(numbers.data() + start, bytes.data(), bytes.size());
    return {};
}

} // namespace zelvik::embeddings
