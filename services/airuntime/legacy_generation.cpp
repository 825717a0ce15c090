/*
 * Reads the environment on each call and ignores letter case and white space around the value.
 */
#include "services/airuntime/legacy_generation.h"

#include "base/text.h"
#include "platform/system.h"

namespace zelvik::airuntime {

bool LegacyGenerationEnabled()
{
    return text::equalsIgnoringCase(text::trim(environment("ZELVIK_AI_RUNTIME_GENERATION")), "legacy");
}

} // namespace zelvik::airuntime
