// The /local-models routes, except /local-models/embedding.
#pragma once

#include "api/route_table.h"
#include "llmserver/model_setup.h"

namespace zelvik::llmserver {

void registerModelRoutes(api::RouteTable&, ModelSetup&);

} // namespace zelvik::llmserver
