// The channel between a page and the shell: carries commands one way and events the other.
#pragma once

#include "common/access_list.h"

#include <QObject>
#include <QWebChannel>

class QWebEnginePage;

namespace zelvik {

class Application;
class UiThread;

// One per window, owned by its page. page_channel.js exposes it to the main frame only, as `window.zelvik`.
class PageChannel final : public QObject {
    Q_OBJECT

public:
    PageChannel(std::string_view window, QWebEnginePage&, Application&, UiThread&);

    std::string page_url() const; // of the window's current page
    void emit_event(QString const& event, QString const& payload);

    // Long arguments arrive in consecutive chunks.
    Q_INVOKABLE void call(QString const& id, QString const& command, QString const& chunk, bool last);

Q_SIGNALS:
    void call_finished(QString const& id, bool ok, QString const& text);
    void event_emitted(QString const& event, QString const& payload);

private:
    bool shows_own_page() const;

    std::string const window_;
    QWebEnginePage& page_;
    Application& application_;
    UiThread& thread_;
    QWebChannel channel_;

    QString partial_call_id_;
    std::string partial_arguments_;
};

} // namespace zelvik
