// A page's way to the shell: carries its calls to the commands, and events to it.
#pragma once

#include "common/access_list.h"

#include <QObject>
#include <QWebChannel>

class QWebEnginePage;

namespace zelvik {

class Application;
class WindowThread;

// One for each window, as a child of its page. Only the page's main frame has it, as `window.zelvik`; page_channel.js
// is its other end.
class PageChannel final : public QObject {
    Q_OBJECT

public:
    PageChannel(std::string_view window, QWebEnginePage&, Application&, WindowThread&);

    std::string page_address() const; // of the page that stands in the window now
    void emit_event(QString const& event, QString const& payload);

    // Long arguments come in several pieces, which follow each other.
    Q_INVOKABLE void call(QString const& id, QString const& command, QString const& piece, bool last);

Q_SIGNALS:
    void answered(QString const& id, bool good, QString const& text);
    void happened(QString const& event, QString const& payload);

private:
    bool shows_own_page() const;

    std::string const window_;
    QWebEnginePage& page_;
    Application& application_;
    WindowThread& thread_;
    QWebChannel channel_;

    QString begun_call_;
    std::string begun_arguments_;
};

} // namespace zelvik
