// What turns texts into vectors that lie close together when their meanings do.
#pragma once

#include "base/context.h"

#include <string>
#include <vector>

namespace zelvik::embeddings {

using EmbeddingVector = std::vector<float>;

class localEmbeddingProvider {
public:
    virtual ~localEmbeddingProvider() = default;

    // One vector for each text, in their order. May first have to start a model.
    virtual Result<std::vector<EmbeddingVector>> Embed(Context const&, std::vector<std::string> const& texts) = 0;

    // Vectors are stored under this id; those of different models can't be compared.
    virtual std::string const& ModelID() const = 0;
};

} // namespace zelvik::embeddings
