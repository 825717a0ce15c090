/*
 * Copies embedding vectors to and from the bytes of the cache, and compares two of them by the
 * cosine of their angle. Encoding refuses NaN and infinity, while decoding checks just the length.
 */
#include "wiki/embedding_vector.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <numeric>

namespace zelvik {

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
    // Three dimensions need exactly 12 bytes. A negative count never matches, because the
    // comparison is by value. Nothing has been appended yet, so a failure leaves the numbers as
    // they were.
    if (count == 0 || bytes.size() % sizeof(float) != 0 || std::cmp_not_equal(count, dimensions))
        return fail("vector byte length {} does not match {} dimensions", bytes.size(), dimensions);
    auto const start = numbers.size();
    numbers.resize(start + count);
    // The bytes may start at an address that isn't aligned for floats, so they are copied and not
    // read through a cast pointer.
    std::memcpy(numbers.data() + start, bytes.data(), bytes.size());
    return {};
}

double cosineSimilarity(std::span<float const> a, std::span<float const> b)
{
    if (a.empty() || a.size() != b.size())
        return -1;

    // Several sums of each kind, so that the processor can add to all of them at once.
    constexpr std::size_t lanes = 4;
    using Sums = std::array<double, lanes>;
    Sums dot {}, normA {}, normB {};
    auto const add = [&](std::size_t i, std::size_t lane) {
        double const x = a[i];
        double const y = b[i];
        dot[lane] += x * y;
        normA[lane] += x * x;
        normB[lane] += y * y;
    };
    std::size_t i = 0;
    for (; i + lanes <= a.size(); i += lanes) {
        for (std::size_t lane = 0; lane < lanes; ++lane)
            add(i + lane, lane);
    }
    // The rest that doesn't fill all lanes: of 10 numbers, the loop above adds 8 and this one the
    // last 2.
    for (; i < a.size(); ++i)
        add(i, 0);

    auto const total = [](Sums const& sums) { return std::accumulate(sums.begin(), sums.end(), 0.0); };
    double const lengths = std::sqrt(total(normA)) * std::sqrt(total(normB));
    // A vector of zeros has no direction, and dividing by its length would give NaN, which can't
    // be sorted.
    return lengths == 0 ? -1 : total(dot) / lengths;
}

} // namespace zelvik
