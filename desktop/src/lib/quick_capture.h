// The quick-capture window: a small always-on-top window for writing a note.
#pragma once

#include "lib/desktop.h"

namespace zelvik {

inline constexpr WindowSettings QUICK_CAPTURE_WINDOW {
    .label = QUICK_CAPTURE_LABEL,
    .url = "zelvik-app://localhost/capture",
    .title = "Quick capture",
    .width = 520,
    .height = 400,
    .minimum_width = 360,
    .minimum_height = 280,
    .background = MAIN_WINDOW.background,
    .always_on_top = true,
    .closes_on_escape = true,
    .begins_with_typing = true,
};

void open_quick_capture_window(Desktop&);

} // namespace zelvik
