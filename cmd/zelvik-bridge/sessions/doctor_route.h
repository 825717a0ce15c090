// GET /ai-runtime/doctor: whether this desktop's AI setup can run a workflow, and what to do if not.
#pragma once

#include "api/route_table.h"
#include "core/config_file.h"
#include "runtime/adapter_registry.h"

namespace zelvik::sessions {

api::Route doctorRoute(ConfigStore const&, runtime::localAIRuntimeRegistry&, Clock const&);

} // namespace zelvik::sessions
