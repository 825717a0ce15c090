#include "window/window_state.h"

#include <QCursor>
#include <QGuiApplication>
#include <QPalette>
#include <QScreen>
#include <QWidget>
#include <algorithm>

namespace zelvik {
namespace {

json::Value position_json(QPoint point, double scale)
{
    return json::Object { { "x", qRound(point.x() * scale) }, { "y", qRound(point.y() * scale) } };
}

json::Value size_json(QSize size, double scale)
{
    return json::Object { { "width", qRound(size.width() * scale) }, { "height", qRound(size.height() * scale) } };
}

json::Value monitor(QScreen const* screen)
{
    if (!screen)
        return nullptr;
    auto const scale = screen->devicePixelRatio();
    return json::Object { { "name", screen->name().toStdString() },
        { "position", position_json(screen->geometry().topLeft(), scale) },
        { "size", size_json(screen->size(), scale) }, { "scaleFactor", scale } };
}

json::Value monitors()
{
    json::Array all;
    for (auto const* const screen : QGuiApplication::screens())
        all.push_back(monitor(screen));
    return all;
}

using Window = QWidget const&;

constexpr std::pair<std::string_view, json::Value (*)(Window)> properties[] = {
    { "available_monitors", [](Window) { return monitors(); } },
    { "current_monitor", [](Window window) { return monitor(window.screen()); } },
    { "cursor_position", [](Window window) { return position_json(QCursor::pos(), window.devicePixelRatio()); } },
    { "inner_position",
        [](Window window) { return position_json(window.geometry().topLeft(), window.devicePixelRatio()); } },
    { "inner_size", [](Window window) { return size_json(window.size(), window.devicePixelRatio()); } },
    { "is_focused", [](Window window) { return json::Value(window.isActiveWindow()); } },
    { "is_fullscreen", [](Window window) { return json::Value(window.isFullScreen()); } },
    { "is_maximized", [](Window window) { return json::Value(window.isMaximized()); } },
    { "is_minimized", [](Window window) { return json::Value(window.isMinimized()); } },
    { "is_visible", [](Window window) { return json::Value(window.isVisible()); } },
    { "outer_position", [](Window window) { return position_json(window.pos(), window.devicePixelRatio()); } },
    { "outer_size", [](Window window) { return size_json(window.frameSize(), window.devicePixelRatio()); } },
    { "primary_monitor", [](Window) { return monitor(QGuiApplication::primaryScreen()); } },
    { "scale_factor", [](Window window) { return json::Value(window.devicePixelRatio()); } },
    { "theme",
        [](Window window) {
            return json::Value(window.palette().window().color().lightness() < 128 ? "dark" : "light");
        } },
    { "title", [](Window window) { return json::Value(window.windowTitle().toStdString()); } },
};

} // namespace

json::Value window_state(QWidget const& window, std::string_view property)
{
    auto const known = std::ranges::find(properties, property, [](auto const& each) { return each.first; });
    return known == std::end(properties) ? json::Value() : known->second(window);
}

} // namespace zelvik
