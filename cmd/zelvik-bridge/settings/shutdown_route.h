// POST /internal/shutdown, which the desktop shell calls when it exits.
#pragma once

#include "api/route_table.h"
#include "core/config_file.h"

namespace zelvik::settings {

// The callback runs after the response was sent.
api::Route shutdownRoute(ConfigStore const&, std::function<void()> startShutdown);

} // namespace zelvik::settings
