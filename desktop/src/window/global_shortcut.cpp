/*
 * Grabs a key combination from the X server and turns its key presses into calls of `on_press`.
 * grab() translates the text into a keycode and a modifier mask, then constructs the object, which
 * installs itself as a native event filter of Qt. nativeEventFilter() picks the grabbed key out of
 * the event stream, and the destructor gives the grabs back.
 */
#include "window/global_shortcut.h"

#include <QCoreApplication>
#include <QGuiApplication>
#include <QKeySequence>

#include <X11/Xlib.h>
#include <xcb/xcb.h>

namespace zelvik {

// Caps Lock and Num Lock count as modifiers, and must not matter.
constexpr std::uint16_t lock_keys[] = { 0, XCB_MOD_MASK_LOCK, XCB_MOD_MASK_2, XCB_MOD_MASK_LOCK | XCB_MOD_MASK_2 };

static xcb_connection_t* connection()
{
    auto* const x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    return x11 ? x11->connection() : nullptr;
}

static xcb_window_t root_window()
{
    return xcb_setup_roots_iterator(xcb_get_setup(connection())).data->root;
}

Result<std::unique_ptr<GlobalShortcut>> GlobalShortcut::grab(std::string_view keys, std::function<void()> on_press)
{
    auto* const x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    if (!x11)
        return fail("this display has no shortcuts for programs in the background");
    auto const combination = QKeySequence(QString::fromUtf8(keys))[0];
    auto const key = combination.key();
    // Qt's codes for A to Z equal the X keysyms of the capital letters, so a cast is enough. Other
    // keys get 0, which is also what XKeysymToKeycode returns for a letter the keyboard lacks.
    auto const code = key >= Qt::Key_A && key <= Qt::Key_Z ? XKeysymToKeycode(x11->display(), KeySym(key)) : KeyCode(0);
    if (code == 0)
        return fail("the keyboard has no {}", keys);

    std::uint16_t modifiers = 0;
    for (auto const& [modifier, mask] : { std::pair(Qt::ControlModifier, XCB_MOD_MASK_CONTROL),
             std::pair(Qt::ShiftModifier, XCB_MOD_MASK_SHIFT), std::pair(Qt::AltModifier, XCB_MOD_MASK_1) }) {
        if (combination.keyboardModifiers().testFlag(modifier))
            modifiers |= mask;
    }

    // From here on, the destructor releases the grabs.
    std::unique_ptr<GlobalShortcut> shortcut(new GlobalShortcut({ code, modifiers }, std::move(on_press)));
    // X compares a grab's modifiers exactly, hence one grab per lock state: Ctrl+Shift is 4 | 1 =
    // 5, grabbed as 5, 7, 21 and 23. If one is refused, returning destroys `shortcut` and releases
    // those already made.
    for (auto const locks : lock_keys) {
        auto const request = xcb_grab_key_checked(connection(), true, root_window(), std::uint16_t(modifiers | locks),
            code, XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC);
        if (std::unique_ptr<xcb_generic_error_t, void (*)(void*)> const error(
                xcb_request_check(connection(), request), std::free);
            error)
            return fail("another program has {}", keys);
    }
    return shortcut;
}

GlobalShortcut::GlobalShortcut(Keys keys, std::function<void()> on_press)
    : keys_(keys)
    , on_press_(std::move(on_press))
{
    QCoreApplication::instance()->installNativeEventFilter(this);
}

GlobalShortcut::~GlobalShortcut()
{
    for (auto const locks : lock_keys)
        xcb_ungrab_key(connection(), keys_.code, root_window(), std::uint16_t(keys_.modifiers | locks));
    // The ungrab requests may wait in xcb's output buffer until it is flushed.
    xcb_flush(connection());
}

bool GlobalShortcut::nativeEventFilter(QByteArray const&, void* message, qintptr*)
{
    auto const* const event = static_cast<xcb_generic_event_t const*>(message);
    // The mask drops the top bit, which X sets on events made with SendEvent.
    if ((event->response_type & 0x7f) != XCB_KEY_PRESS)
        return false;
    // Grabbed keys arrive at the root window; the same key with other modifiers arrives at our own windows.
    auto const* const press = reinterpret_cast<xcb_key_press_event_t const*>(event);
    if (press->event != root_window() || press->detail != keys_.code)
        return false;
    on_press_();
    return true;
}

} // namespace zelvik
