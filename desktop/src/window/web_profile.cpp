#include "window/web_profile.h"

#include "common/app_configuration.h"
#include "window/app_scheme.h"

#include <QFile>
#include <QWebEngineNotification>

namespace zelvik {

// Without a folder of its own, a profile forgets everything at the end.
static std::unique_ptr<QWebEngineProfile> make_storage()
{
    auto const folder = app_local_data_dir();
    if (!folder || !makeFolder(*folder, Access::Private))
        return std::make_unique<QWebEngineProfile>();
    auto profile = std::make_unique<QWebEngineProfile>(PRODUCT_NAME.data());
    profile->setPersistentStoragePath(QFile::decodeName((*folder / "web-storage").c_str()));
    profile->setHttpCacheType(QWebEngineProfile::MemoryHttpCache);
    return profile;
}

// The engine follows no system's colours by itself, and reads its flags with the first profile. The programs that we
// start are not to inherit them.
static std::unique_ptr<QWebEngineProfile> make_dark_storage()
{
    constexpr auto variable = "QTWEBENGINE_CHROMIUM_FLAGS";
    auto const flags = qgetenv(variable);
    qputenv(variable, flags + " --force-dark-mode");
    auto profile = make_storage();
    flags.isNull() ? qunsetenv(variable) : qputenv(variable, flags);
    return profile;
}

std::unique_ptr<QWebEngineProfile> make_web_profile(
    bool dark, ShellWindow& window, Application& application, WindowThread& thread)
{
    auto profile = dark ? make_dark_storage() : make_storage();
    profile->installUrlSchemeHandler(APP_SCHEME.data(), new AppSchemeHandler(application, thread, profile.get()));
    profile->setNotificationPresenter([&window](std::unique_ptr<QWebEngineNotification> notification) {
        window.notify(notification->title().toStdString(), notification->message().toStdString());
    });
    return profile;
}

} // namespace zelvik
