#include "window/color_scheme.h"

#include "common/app_configuration.h"

#include <QApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>
#include <QPalette>

namespace zelvik {

// Queries the desktop portal, for desktops that don't set Qt's palette.
static bool desktop_prefers_dark()
{
    // Without an address, the call would autolaunch a session bus that is never stopped.
    if (!qEnvironmentVariableIsSet("DBUS_SESSION_BUS_ADDRESS"))
        return false;
    auto request = QDBusMessage::createMethodCall(
        "org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop", "org.freedesktop.portal.Settings", "Read");
    request << "org.freedesktop.appearance"
            << "color-scheme";
    constexpr int timeout_ms = 200; // milliseconds
    auto const reply = QDBusConnection::sessionBus().call(request, QDBus::Block, timeout_ms);
    if (reply.type() != QDBusMessage::ReplyMessage || reply.arguments().isEmpty())
        return false;
    auto value = reply.arguments().constFirst();
    while (value.canConvert<QDBusVariant>())
        value = value.value<QDBusVariant>().variant();
    return value.toUInt() == 1;
}

bool follow_color_scheme()
{
    if (QPalette().window().color().lightness() < 128)
        return true;
    if (!desktop_prefers_dark())
        return false;
    QPalette dark(QColor("#2a3753"), QColor(MAIN_WINDOW.background.data())); // matches the pages
    dark.setColor(QPalette::Base, QColor("#18223a"));
    dark.setColor(QPalette::Highlight, QColor("#0f6e68"));
    QApplication::setPalette(dark);
    return true;
}

} // namespace zelvik
