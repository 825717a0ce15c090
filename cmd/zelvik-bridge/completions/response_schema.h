// The subset of JSON Schema that describes structured answers: "type", "required", "properties",
// "additionalProperties", "items" and "enum".
#pragma once

#include "base/json.h"

namespace zelvik::completions {

// Fails if the schema uses anything else, so that no model is asked for what can't be checked.
Result<> validateLifecycleSchemaDefinition(std::string_view schema);

// The answer must be exactly one JSON value that matches the schema.
Result<> validateLifecycleStructuredOutput(std::string_view schema, std::string_view answer);

} // namespace zelvik::completions
