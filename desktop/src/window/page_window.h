// One of the shell's windows, with the page in it.
#pragma once

#include "common/app_configuration.h"
#include "window/page_channel.h"
#include "window/shell_page.h"

#include <QMainWindow>

class QWebEngineView;

namespace zelvik {

class PageWindow final : public QMainWindow {
    Q_OBJECT

public:
    PageWindow(WindowSettings const&, QWebEngineProfile&, Application&, WindowThread&);

    // Makes the window as large as the page needs, or the screen allows, and centres it.
    void give_page(QSize);
    void bring_forward();

    ShellPage& page() { return *page_; }
    PageChannel& channel() { return *channel_; }

private:
    // Each belongs to the one before, and the first to the window.
    QWebEngineView* const view_;
    ShellPage* const page_;
    PageChannel* const channel_;
};

} // namespace zelvik
