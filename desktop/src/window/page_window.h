// A top-level window that shows a page.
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
    PageWindow(WindowSettings const&, QWebEngineProfile&, Application&, UiThread&);

    // Resizes the window so that the page has this size, limited to the screen, and centres it.
    void resize_to_page(QSize);
    void bring_to_front();

    // If this is the last window, the user is asked first, as Zelvik closes with it. close() doesn't ask.
    void close_by_user();

    ShellPage& page() { return *page_; }
    PageChannel& channel() { return *channel_; }

protected:
    void closeEvent(QCloseEvent*) override;

private:
    bool is_last() const;

    Application& application_;
    // Each is owned by the previous one, and the first by the window.
    QWebEngineView* const view_;
    ShellPage* const page_;
    PageChannel* const channel_;
};

} // namespace zelvik
