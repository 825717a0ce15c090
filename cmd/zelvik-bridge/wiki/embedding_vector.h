// Vectors as the cache stores them, and how alike two of them are.
#pragma once

#include "wiki/embedding_provider.h"

#include <span>
#include <string_view>

namespace zelvik {

// Each number as a 32-bit float, little-endian. Fails for an empty vector and for numbers that aren't finite.
Result<std::string> encodeLocalVector(std::span<float const> vector);

// Adds the numbers to the end of a vector, which may hold many.
Result<> decodeLocalVector(std::string_view bytes, std::int64_t dimensions, EmbeddingVector& numbers);

// From -1 to 1; -1 also for vectors that can't be compared.
double cosineSimilarity(std::span<float const> a, std::span<float const> b);

} // namespace zelvik
