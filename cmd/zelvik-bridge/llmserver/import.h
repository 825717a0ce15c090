// Copies a GGUF file that the user already has into the folder of imported models.
#pragma once

#include "base/context.h"
#include "llmserver/installed_models.h"

namespace zelvik::llmserver {

// Returns the new model's id, which is derived from the file name and belongs to no model in the other folders. The
// projector's path may be empty. After an error nothing new is left in the folder. Imports into the same folder run one
// after the other.
Result<std::string> ImportModel(
    Context const&, std::vector<SourceDir> const& folders, Path const& modelPath, Path const& mmprojPath);

// "My Model (Q4).GGUF" gives "my-model-q4".
std::string importIDFromPath(Path const&);

} // namespace zelvik::llmserver
