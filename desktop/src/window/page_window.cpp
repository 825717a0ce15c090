#include "window/page_window.h"

#include <QScreen>
#include <QStyle>
#include <QWebEngineView>

namespace zelvik {

PageWindow::PageWindow(
    WindowSettings const& settings, QWebEngineProfile& profile, Application& application, WindowThread& thread)
    : view_(new QWebEngineView(this))
    , page_(new ShellPage(profile, *view_))
    , channel_(new PageChannel(settings.label, *page_, application, thread))
{
    setAttribute(Qt::WA_DeleteOnClose);
    setWindowTitle(settings.title.data());
    setWindowFlag(Qt::WindowStaysOnTopHint, settings.always_on_top);
    page_->setBackgroundColor(settings.background.data());
    view_->setPage(page_);
    view_->setMinimumSize(settings.minimum_width, settings.minimum_height);
    setCentralWidget(view_);
    give_page({ settings.width, settings.height });
}

void PageWindow::give_page(QSize size)
{
    // The frame is known only once the window shows; until then the style tells how high a title bar tends to be.
    QPoint const title_bar(0, style()->pixelMetric(QStyle::PM_TitleBarHeight));
    auto const room = screen()->availableGeometry().adjusted(0, title_bar.y(), 0, 0);
    if (auto const* const menu_bar = menuWidget())
        size.rheight() += menu_bar->sizeHint().height();
    resize(size.boundedTo(room.size()));
    move(room.center() - rect().center() - title_bar);
}

void PageWindow::bring_forward()
{
    setWindowState(windowState() & ~Qt::WindowMinimized);
    show();
    raise();
    activateWindow();
}

} // namespace zelvik
