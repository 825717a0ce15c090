// Follows the system's light or dark preference.
#pragma once

namespace zelvik {

// Sets the palette for menus and dialogs and returns true if it is dark. Requires a QApplication.
bool follow_color_scheme();

} // namespace zelvik
