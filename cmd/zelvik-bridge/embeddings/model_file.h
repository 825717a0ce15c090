// Which file of a model the stored vectors are of. Those of two files can't be compared, also if the files had the same
// name.
#pragma once

#include "core/cache_schema.h"
#include "embeddings/embedding_provider.h"

namespace zelvik::embeddings {

// A model's id only ever stands for the vectors of one file. This makes it the provider's file. The vectors of the
// previous one are kept under that file's id, because computing them again would take hours.
Result<> useVectorsOfFile(Context const&, DB& cache, localEmbeddingProvider const&);

// The row of `sync_state` that names the file.
std::string modelFileResource(std::string_view model);

} // namespace zelvik::embeddings
