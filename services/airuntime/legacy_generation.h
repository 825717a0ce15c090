// The switch between the AI runtime and the older chat routes.
#pragma once

namespace zelvik::airuntime {

// True when ZELVIK_AI_RUNTIME_GENERATION is "legacy". The daemon then serves the legacy chat in place of /ai-runtime.
bool LegacyGenerationEnabled();

} // namespace zelvik::airuntime
