#include "window/color_scheme.h"

#include "common/app_configuration.h"

#include <QApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>
#include <QPalette>

namespace zelvik {

// Desktops whose widgets aren't Qt's tell it here.
static bool desktop_prefers_dark()
{
    // Without an address, asking would start a message bus that nobody ends.
    if (!qEnvironmentVariableIsSet("DBUS_SESSION_BUS_ADDRESS"))
        return false;
    auto question = QDBusMessage::createMethodCall(
        "org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop", "org.freedesktop.portal.Settings", "Read");
    question << "org.freedesktop.appearance"
             << "color-scheme";
    constexpr int patience = 200; // milliseconds
    auto const answer = QDBusConnection::sessionBus().call(question, QDBus::Block, patience);
    if (answer.type() != QDBusMessage::ReplyMessage || answer.arguments().isEmpty())
        return false;
    auto value = answer.arguments().constFirst();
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
    QPalette dark(QColor("#2a3753"), QColor(MAIN_WINDOW.background.data())); // as the pages have it
    dark.setColor(QPalette::Base, QColor("#18223a"));
    dark.setColor(QPalette::Highlight, QColor("#0f6e68"));
    QApplication::setPalette(dark);
    return true;
}

} // namespace zelvik
