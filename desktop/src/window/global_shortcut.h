// A system-wide keyboard shortcut (X11 only).
#pragma once

#include "base/result.h"

#include <QAbstractNativeEventFilter>
#include <functional>
#include <memory>

namespace zelvik {

class GlobalShortcut final : public QAbstractNativeEventFilter {
public:
    // `keys` is a letter with Ctrl, Shift or Alt, such as "Ctrl+Shift+N". Fails if another program has grabbed it or
    // the display doesn't support global shortcuts.
    static Result<std::unique_ptr<GlobalShortcut>> grab(std::string_view keys, std::function<void()> on_press);
    ~GlobalShortcut() override;

    bool nativeEventFilter(QByteArray const& type, void* message, qintptr*) override;

private:
    struct Keys {
        std::uint8_t code;
        std::uint16_t modifiers;
    };
    GlobalShortcut(Keys keys, std::function<void()> on_press);

    Keys const keys_;
    std::function<void()> const on_press_;
};

} // namespace zelvik
