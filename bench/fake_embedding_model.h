// An embedding model that answers at once, with random vectors.
#pragma once

#include "embeddings/embedding_provider.h"
#include "sample_text.h"

namespace zelvik::bench {

// A random vector, about as similar to the others as the embeddings of one wiki's documents are.
inline embeddings::EmbeddingVector sampleVector(SampleText& sample, std::size_t dimensions)
{
    embeddings::EmbeddingVector vector(dimensions, 0.3F);
    for (auto& number : vector)
        number += sample.number();
    return vector;
}

class FakeEmbeddingModel final : public embeddings::localEmbeddingProvider {
public:
    explicit FakeEmbeddingModel(std::size_t dimensions)
        : dimensions_(dimensions)
    {
    }

    Result<std::vector<embeddings::EmbeddingVector>> Embed(
        Context const&, std::vector<std::string> const& texts) override
    {
        return std::vector(texts.size(), sampleVector(sample_, dimensions_));
    }
    Result<embeddings::EmbeddingVector> embedQuery(Context const&, std::string const&) override
    {
        return sampleVector(sample_, dimensions_);
    }
    std::string const& ModelID() const override { return id_; }

private:
    std::string const id_ = "fake";
    std::size_t const dimensions_;
    SampleText sample_;
};

} // namespace zelvik::bench
