// Light or dark, as the person has told the system.
#pragma once

namespace zelvik {

// Colours the menus and dialogs, and tells whether it is dark. After the QApplication is made.
bool follow_color_scheme();

} // namespace zelvik
