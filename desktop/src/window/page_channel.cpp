#include "window/page_channel.h"

#include "lib/application.h"
#include "window/window_thread.h"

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

PageChannel::PageChannel(std::string_view window, QWebEnginePage& page, Application& application, WindowThread& thread)
    : QObject(&page)
    , window_(window)
    , page_(page)
    , application_(application)
    , thread_(thread)
{
    channel_.registerObject("shell", this);
    page.setWebChannel(&channel_);
    page.scripts().insert(page_script()); // those of a profile are lost when a page crashes and is loaded again
}

std::string PageChannel::page_address() const
{
    return page_.url().toString(QUrl::FullyEncoded).toStdString();
}

bool PageChannel::shows_own_page() const
{
    return check_access({ window_, page_address() }, "plugin:event|listen").has_value();
}

void PageChannel::emit_event(QString const& event, QString const& payload)
{
    if (shows_own_page()) // a sign-in link is an event too
        Q_EMIT happened(event, payload);
}

void PageChannel::call(QString const& id, QString const& command, QString const& piece, bool last)
{
    if (id != begun_call_) {
        begun_call_ = id;
        begun_arguments_.clear();
    }
    begun_arguments_ += piece.toStdString();
    if (!last)
        return;

    // What one of our pages has asked is not for a stranger that has taken its place since.
    bool const confidential = shows_own_page();
    auto answer = [&thread = thread_, channel = QPointer(this), id, confidential](Result<std::string> const& result) {
        auto const text = QString::fromStdString(result ? *result : result.error().text());
        thread.post([channel, id, confidential, good = result.has_value(), text] {
            if (channel && (!confidential || channel->shows_own_page()))
                Q_EMIT channel->answered(id, good, text);
        });
    };
    application_.dispatch_command(
        { window_, page_address() }, command.toStdString(), std::exchange(begun_arguments_, {}), std::move(answer));
}

} // namespace zelvik
