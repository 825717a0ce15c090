#include "window/page_channel.h"

#include "lib/application.h"
#include "window/window_thread.h"

#include <QPointer>
#include <QWebEnginePage>

namespace zelvik {

PageChannel::PageChannel(std::string_view window, QWebEnginePage& page, Application& application, WindowThread& thread)
    : QObject(&page)
    , window_(window)
    , page_(page)
    , application_(application)
    , thread_(thread)
{
    channel_.registerObject("shell", this);
    page.setWebChannel(&channel_);
}

std::string PageChannel::page_address() const
{
    return page_.url().toString(QUrl::FullyEncoded).toStdString();
}

void PageChannel::emit_event(QString const& event, QString const& payload)
{
    // A sign-in link is an event too.
    if (check_access({ window_, page_address() }, "plugin:event|listen"))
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

    auto answer = [&thread = thread_, channel = QPointer(this), id](Result<std::string> const& result) {
        auto const text = QString::fromStdString(result ? *result : result.error().text());
        thread.post([channel, id, good = result.has_value(), text] {
            if (channel)
                Q_EMIT channel->answered(id, good, text);
        });
    };
    application_.dispatch_command(
        { window_, page_address() }, command.toStdString(), std::exchange(begun_arguments_, {}), std::move(answer));
}

} // namespace zelvik
