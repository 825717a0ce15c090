// The web engine profile that all windows share: storage, the app scheme and notifications.
#pragma once

#include "common/shell_window.h"

#include <QWebEngineProfile>
#include <memory>

namespace zelvik {

class Application;
class UiThread;

// The profile must outlive its pages. Only the first profile of the process determines dark mode.
std::unique_ptr<QWebEngineProfile> make_web_profile(bool dark, ShellWindow&, Application&, UiThread&);

} // namespace zelvik
