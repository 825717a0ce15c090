// Draws the menus that lib/menus.h describes.
#pragma once

#include "lib/menus.h"

#include <QMenu>

namespace zelvik {

class Application;
class PageWindow;

// Standard items act on the given window; the tray's, which has none, holds only those that need none.
void fill_menu(QMenu&, std::vector<MenuItem> const&, PageWindow*, Application&);

} // namespace zelvik
