#include "window/qt_desktop.h"

#include "lib/application.h"
#include "platform/program.h"
#include "window/app_scheme.h"
#include "window/color_scheme.h"
#include "window/global_shortcut.h"
#include "window/menu_builder.h"
#include "window/page_window.h"
#include "window/web_profile.h"
#include "window/window_state.h"

#include <QApplication>
#include <QLoggingCategory>
#include <QMenuBar>
#include <QSystemTrayIcon>

namespace zelvik {

static QIcon program_icon()
{
    QIcon icon;
    for (int const size : { 16, 32, 48, 64, 128, 256 })
        icon.addFile(QString(":/logo/zelvik-%1.png").arg(size));
    return icon;
}

// When the display goes away, as it may at the end of a session, Qt calls exit() from within its event loop. What
// belongs to the calling thread is destroyed first, while everything that it takes to stop the bridge still stands.
static void stop_bridge_when_qt_exits(Application& application)
{
    struct LastWill {
        Application& shell;
        ~LastWill()
        {
            shell.handle_run_event();
            exitNow(1);
        }
    };
    thread_local LastWill const will { application };
}

QtDesktop::QtDesktop(int& argument_count, char** arguments)
    : argument_count_(argument_count)
    , arguments_(arguments)
{
}

QtDesktop::~QtDesktop() = default;

std::optional<int> QtDesktop::run(Application& application, std::vector<std::string> const& arguments)
{
    application_ = &application;
    QLoggingCategory::setFilterRules("qt.webenginecontext*=false"); // a page of settings at each start
    register_app_scheme();
    qt_ = std::make_unique<QApplication>(argument_count_, arguments_);
    QApplication::setApplicationName(PRODUCT_NAME.data());
    QApplication::setApplicationVersion(SHELL_VERSION.data());
    QApplication::setDesktopFileName(APP_IDENTIFIER.data());
    QApplication::setWindowIcon(program_icon());
    bool const dark = follow_color_scheme();

    profile_ = make_web_profile(dark, windows_, application, windows_.thread());
    open_window(MAIN_WINDOW, std::string(ZELVIK_DEVELOPMENT_PAGES ? DEVELOPMENT_SERVER : MAIN_WINDOW.url));
    stop_bridge_when_qt_exits(application);
    application.setup_app(arguments);
    if (!windows_.wanted_end())
        QApplication::exec();

    // What is still to be done takes a moment that nobody needs to see.
    for (auto* const window : QApplication::topLevelWidgets())
        window->hide();
    tray_icon_.reset();
    QApplication::sync();
    return windows_.wanted_end().value_or(ShellWindows::End { 0 }).status;
}

void QtDesktop::close()
{
    shortcut_.reset();
    windows_.close();
    profile_.reset();
    tray_menu_.reset();
    qt_.reset();
}

Result<> QtDesktop::set_menu_bar(std::vector<Menu> const& menus)
{
    auto* const main = windows_.find(MAIN_WINDOW.label);
    if (!main)
        return fail("there is no main window");
    auto* const bar = main->menuBar();
    for (auto const& menu : menus)
        fill_menu(*bar->addMenu('&' + QString(menu.label.data())), menu.items, main, *application_);
    main->give_page({ MAIN_WINDOW.width, MAIN_WINDOW.height });
    return {};
}

Result<> QtDesktop::set_tray_icon(std::vector<MenuItem> const& items)
{
    if (QApplication::windowIcon().isNull())
        return fail("default window icon missing");
    tray_menu_ = std::make_unique<QMenu>();
    fill_menu(*tray_menu_, items, nullptr, *application_);
    tray_icon_ = std::make_unique<QSystemTrayIcon>(QApplication::windowIcon());
    tray_icon_->setToolTip(PRODUCT_NAME.data());
    tray_icon_->setContextMenu(tray_menu_.get());
    QObject::connect(tray_icon_.get(), &QSystemTrayIcon::activated, [this](QSystemTrayIcon::ActivationReason reason) {
        if (reason == QSystemTrayIcon::Trigger)
            application_->handle_tray_icon_event();
    });
    tray_icon_->show();
    return {};
}

Result<> QtDesktop::register_shortcut(std::string_view keys)
{
    shortcut_ = TRY(GlobalShortcut::grab(keys, [this] { application_->on_quick_capture_shortcut(); }));
    return {};
}

void QtDesktop::open_window(WindowSettings const& settings, std::string const& address)
{
    if (auto* const window = windows_.find(settings.label))
        return window->bring_forward();
    auto* const window = new PageWindow(settings, *profile_, *application_, windows_.thread());
    windows_.add(std::string(settings.label), *window);
    window->page().load(QUrl(QString::fromStdString(address)));
    window->bring_forward();
}

std::string QtDesktop::page_address(std::string_view label) const
{
    auto* const window = windows_.find(label);
    return window ? window->channel().page_address() : "";
}

json::Value QtDesktop::window_state(std::string_view label, std::string_view question) const
{
    auto* const window = windows_.find(label);
    return window ? zelvik::window_state(*window, question) : json::Value();
}

} // namespace zelvik
