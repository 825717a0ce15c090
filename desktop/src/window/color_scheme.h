// Light or dark, as the person has told the system.
#pragma once

namespace zelvik {

// For menus, dialogs and pages. After the QApplication is made, and before the first web page.
void follow_color_scheme();

} // namespace zelvik
