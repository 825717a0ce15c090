#include "window/menu_builder.h"

#include "lib/application.h"
#include "window/page_window.h"

#include <QApplication>
#include <QMessageBox>

namespace zelvik {

using Standard = MenuItem::Standard;

static void show_about(PageWindow* window)
{
    auto* const box = new QMessageBox(QMessageBox::NoIcon, QString("About %1").arg(PRODUCT_NAME.data()),
        QString("<h2>%1</h2><p>Version %2</p>").arg(PRODUCT_NAME.data(), SHELL_VERSION.data()), QMessageBox::Ok,
        window);
    box->setIconPixmap(QApplication::windowIcon().pixmap(64));
    box->setAttribute(Qt::WA_DeleteOnClose);
    box->open();
}

static std::function<void()> standard_handler(Standard item, PageWindow* window, Application& application)
{
    auto const edit = [window](QWebEnginePage::WebAction action) {
        return [window, action] { window->page().triggerAction(action); };
    };
    switch (item) {
    case Standard::Undo:
        return edit(QWebEnginePage::Undo);
    case Standard::Redo:
        return edit(QWebEnginePage::Redo);
    case Standard::Cut:
        return edit(QWebEnginePage::Cut);
    case Standard::Copy:
        return edit(QWebEnginePage::Copy);
    case Standard::Paste:
        return edit(QWebEnginePage::Paste);
    case Standard::SelectAll:
        return edit(QWebEnginePage::SelectAll);
    case Standard::ToggleFullScreen:
        return [window] { window->setWindowState(window->windowState() ^ Qt::WindowFullScreen); };
    case Standard::Minimize:
        return [window] { window->showMinimized(); };
    case Standard::Close:
        return [window] { window->close_by_user(); };
    case Standard::Quit:
        return [&application] { application.handle_quit_request(); };
    case Standard::About:
        return [window] { show_about(window); };
    case Standard::None:
    case Standard::Separator:
        break;
    }
    return {};
}

void fill_menu(QMenu& menu, std::vector<MenuItem> const& items, PageWindow* window, Application& application)
{
    for (auto const& item : items) {
        if (item.standard == Standard::Separator) {
            menu.addSeparator();
            continue;
        }
        auto handler = standard_handler(item.standard, window, application);
        if (!handler)
            handler = [&application, id = item.id] { application.handle_menu_event(id); };
        auto* const action = menu.addAction(item.label.data(), std::move(handler));
        action->setShortcut(QKeySequence(item.shortcut.data()));
    }
}

} // namespace zelvik
