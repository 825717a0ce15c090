// What the fuzz targets share. Each target includes this header once and defines testInput().
#pragma once

#include <cstdint>
#include <cstdlib>
#include <fmt/format.h>
#include <random>
#include <set>
#include <string_view>
#include <vector>

namespace zelvik::fuzz {

void testInput(std::string_view input);

// Aborts if the condition is false; libFuzzer then saves the input.
inline void require(bool condition, std::string_view rule)
{
    if (condition)
        return;
    fmt::print(stderr, "Invariant violated: {}\n", rule);
    std::abort();
}

inline void requireEqual(std::string_view first, std::string_view second, std::string_view rule)
{
    if (first != second)
        fmt::print(stderr, "First:  {:?}\nSecond: {:?}\n", first, second);
    require(first == second, rule);
}

// Splits the input into at most 64 non-empty pieces, as a network might. The same input is always split the same way.
inline std::vector<std::string_view> splitRandomly(std::string_view input)
{
    if (input.empty())
        return {};
    std::minstd_rand random(std::hash<std::string_view>()(input));
    std::set<std::size_t> ends { input.size() };
    for (int i = 1; i < 64; ++i)
        ends.insert(1 + random() % input.size());

    std::vector<std::string_view> pieces;
    for (std::size_t begin = 0; auto const end : ends) {
        pieces.push_back(input.substr(begin, end - begin));
        begin = end;
    }
    return pieces;
}

} // namespace zelvik::fuzz

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size)
{
    zelvik::fuzz::testInput({ reinterpret_cast<char const*>(data), size });
    return 0;
}
