// The window and screen properties that pages can query.
#pragma once

#include "base/json.h"

class QWidget;

namespace zelvik {

// Positions and sizes are in physical pixels. Returns null for an unknown property.
json::Value window_state(QWidget const& window, std::string_view property);

} // namespace zelvik
