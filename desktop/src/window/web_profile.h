// What the shell's windows share of the web engine: storage, the shell's own pages, and the script that connects them.
#pragma once

#include "common/shell_window.h"

#include <QWebEngineProfile>
#include <memory>

namespace zelvik {

class Application;
class WindowThread;

// Must outlive all its pages. Whether they are dark is settled by the first profile of the process.
std::unique_ptr<QWebEngineProfile> make_web_profile(bool dark, ShellWindow&, Application&, WindowThread&);

} // namespace zelvik
