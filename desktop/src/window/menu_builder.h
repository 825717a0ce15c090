// Builds Qt menus from the definitions in lib/menus.h.
#pragma once

#include "lib/menus.h"

#include <QMenu>

namespace zelvik {

class Application;
class PageWindow;

// Standard items act on the given window. It is null for the tray menu, whose items need no window.
void fill_menu(QMenu&, std::vector<MenuItem> const&, PageWindow*, Application&);

} // namespace zelvik
