// Vectors as the cache stores them.
#pragma once

#include "embeddings/embedding_provider.h"

#include <span>
#include <string_view>

namespace zelvik::embeddings {

// Each number as a 32-bit float, little-endian. Fails for an empty vector and for numbers that aren't finite.
Result<std::string> encodeLocalVector(std::span<float const> vector);

// Adds the numbers to the end of a vector, which may hold many.
Result<> decodeLocalVector(std::string_view bytes, std::int64_t dimensions, EmbeddingVector& numbers);

} // namespace zelvik::embeddings
