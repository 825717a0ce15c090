/*
 * An application-wide event filter queues copies of key presses and releases while a timer polls
 * for text input focus, then the queue is replayed in order and the object deletes itself.
 */
#include "window/early_keys.h"

#include <QApplication>
#include <QInputMethod>
#include <QKeyEvent>
#include <QWidget>
#include <QWindow>

namespace zelvik {

using namespace std::chrono_literals;

constexpr auto poll_interval = 10ms;
constexpr std::chrono::milliseconds longest_wait = 15s; // a page that fails to load never focuses anything

EarlyKeys::EarlyKeys(QWidget& window)
    : QObject(&window)
    , window_(window)
{
    qApp->installEventFilter(this);
    age_.start();
    connect(&timer_, &QTimer::timeout, this, [this] {
        bool const in_text_field
            = window_.isActiveWindow() && QGuiApplication::inputMethod()->queryFocusObject(Qt::ImEnabled, {}).toBool();
        if (in_text_field || age_.hasExpired(longest_wait.count()))
            pass_on();
    });
    timer_.start(poll_interval);
}

bool EarlyKeys::eventFilter(QObject* receiver, QEvent* event)
{
    bool const is_key = event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease;
    if (!is_key || receiver != window_.windowHandle())
        return false;
    // Qt's event doesn't outlive its delivery, so a copy is kept.
    keys_.emplace_back(static_cast<QKeyEvent*>(event)->clone());
    return true;
}

void EarlyKeys::pass_on()
{
    // The filter must go first: eventFilter() would otherwise swallow the events sent below and
    // add to `keys_` during the loop.
    qApp->removeEventFilter(this);
    timer_.stop();
    for (auto const& key : keys_)
        QCoreApplication::sendEvent(window_.windowHandle(), key.get());
    deleteLater();
}

} // namespace zelvik
