// The format of vectors in the cache.
#pragma once

#include "embeddings/embedding_provider.h"

#include <span>
#include <string_view>

namespace zelvik::embeddings {

// Each number as a 32-bit float, little-endian. Fails for an empty vector and for numbers that aren't finite.
Result<std::string> encodeLocalVector(std::span<float const> vector);

// Appends to `numbers`, so that one buffer can hold many vectors.
Result<> decodeLocalVector(std::string_view bytes, std::int64_t dimensions, EmbeddingVector& numbers);

} // namespace zelvik::embeddings
