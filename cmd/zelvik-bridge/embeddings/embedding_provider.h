// Computes embeddings: vectors that are close together when the texts have similar meanings.
#pragma once

#include "base/clock.h"
#include "base/context.h"

#include <string>
#include <vector>

namespace zelvik::embeddings {

using EmbeddingVector = std::vector<float>;

inline constexpr ErrorKind errModelUnavailable { "start local embedding model" };
inline constexpr ErrorKind errTextTooLong { "the text does not fit the model's context" };

class localEmbeddingProvider {
public:
    virtual ~localEmbeddingProvider() = default;

    // One vector per text, in order. Starts the model's server if necessary. Fails with errModelUnavailable if it
    // cannot be started, and with errTextTooLong if it refuses a text for its length or takes too long.
    virtual Result<std::vector<EmbeddingVector>> Embed(Context const&, std::vector<std::string> const& texts) = 0;

    // The vector of a search query. Never waits for a server to start: fails with errModelUnavailable, and starts it in
    // the background.
    virtual Result<EmbeddingVector> embedQuery(Context const&, std::string const& query) = 0;

    // Waits for that start, which goes on if the context ends.
    virtual Result<> waitUntilLoaded(Context const&) { return {}; }

    // Vectors are stored under this id.
    virtual std::string const& ModelID() const = 0;

    // Identifies the model's file. Vectors of different files can't be compared.
    virtual std::string const& FileID() const { return ModelID(); }

    // Vectors of earlier versions, which didn't store the file's id. They are of this file if it is older than they
    // are.
    struct OlderVectors {
        std::string id; // empty for none
        Time fileTime {};
    };
    virtual OlderVectors olderVectors() const { return {}; }
};

} // namespace zelvik::embeddings
