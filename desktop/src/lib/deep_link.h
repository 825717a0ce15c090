// Handles zelvik:// deep links. Most carry a sign-in token, so only their scheme, host and path are logged.
#pragma once

#include "base/log.h"
#include "common/shell_window.h"

#include <mutex>

namespace zelvik {

class PendingDeepLink {
public:
    PendingDeepLink(ShellWindow& window, Log& log)
        : window_(window)
        , log_(log)
    {
    }

    // Takes a command line, including the program name: our own, or one forwarded by a second instance.
    void on_second_instance(std::vector<std::string> const& arguments);
    // Ignores all URLs if one of them is invalid.
    void on_deep_link_urls(std::vector<std::string> const& urls);
    // Emits the link to the pages, stores it for take_pending_deep_link(), and raises the main window.
    void handle_deep_link(std::string const& url);

    // Returns and clears the most recent link.
    std::optional<std::string> take_pending_deep_link();

private:
    ShellWindow& window_;
    Log& log_;
    std::mutex pending_lock_; // guards pending_
    std::optional<std::string> pending_;
};

} // namespace zelvik
