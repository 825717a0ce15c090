// What a page may know of its window and of the screens.
#pragma once

#include "base/json.h"

class QWidget;

namespace zelvik {

// Places and sizes are in pixels of the screen. Null for what isn't known.
json::Value window_state(QWidget const& window, std::string_view question);

} // namespace zelvik
