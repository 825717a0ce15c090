#include "window/page_channel.h"

#include "lib/application.h"
#include "window/ui_thread.h"

#include <QFile>
#include <QPointer>
#include <QWebEnginePage>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>

namespace zelvik {

static QString resource(char const* name)
{
    QFile file(name);
    file.open(QIODevice::ReadOnly);
    return QString::fromUtf8(file.readAll());
}

static QWebEngineScript page_script()
{
    QWebEngineScript script;
    script.setWorldId(QWebEngineScript::MainWorld);
    script.setInjectionPoint(QWebEngineScript::DocumentCreation);
    script.setSourceCode(
        "(() => {\n" + resource(":/qtwebchannel/qwebchannel.js") + resource(":/page_channel.js") + "})()");
    return script;
}

PageChannel::PageChannel(std::string_view window, QWebEnginePage& page, Application& application, UiThread& thread)
    : QObject(&page)
    , window_(window)
    , page_(page)
    , application_(application)
    , thread_(thread)
{
    channel_.registerObject("shell", this);
    page.setWebChannel(&channel_);
    page.scripts().insert(page_script()); // profile scripts are lost when a crashed page reloads
}

std::string PageChannel::page_url() const
{
    return page_.url().toString(QUrl::FullyEncoded).toStdString();
}

bool PageChannel::shows_own_page() const
{
    return check_access({ window_, page_url() }, "plugin:event|listen").has_value();
}

void PageChannel::emit_event(QString const& event, QString const& payload)
{
    if (shows_own_page()) // events can carry sign-in links
        Q_EMIT event_emitted(event, payload);
}

void PageChannel::call(QString const& id, QString const& command, QString const& chunk, bool last)
{
    if (id != partial_call_id_) {
        partial_call_id_ = id;
        partial_arguments_.clear();
    }
    partial_arguments_ += chunk.toStdString();
    if (!last)
        return;

    // Don't deliver the result of our own page's call to a foreign page that has replaced it since.
    bool const confidential = shows_own_page();
    auto on_result
        = [&thread = thread_, channel = QPointer(this), id, confidential](Result<std::string> const& result) {
              auto const text = QString::fromStdString(result ? *result : result.error().text());
              thread.post([channel, id, confidential, ok = result.has_value(), text] {
                  if (channel && (!confidential || channel->shows_own_page()))
                      Q_EMIT channel->call_finished(id, ok, text);
              });
          };
    application_.dispatch_command(
        { window_, page_url() }, command.toStdString(), std::exchange(partial_arguments_, {}), std::move(on_result));
}

} // namespace zelvik
