// Links of the scheme "zelvik", which the system hands to the shell. Most are sign-ins: whoever reads one can use it,
// so no log gets more than its address.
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

    // What the program was started with, its own name first: handed over by a second start, or our own.
    void on_second_instance(std::vector<std::string> const& arguments);
    // One that is no address drops them all.
    void on_deep_link_urls(std::vector<std::string> const& urls);
    // For the pages that listen now, and for the one that asks later. Brings the main window forward.
    void handle_deep_link(std::string const& url);

    // The last link, once.
    std::optional<std::string> take_pending_deep_link();

private:
    ShellWindow& window_;
    Log& log_;
    std::mutex pending_lock_; // guards pending_
    std::optional<std::string> pending_;
};

} // namespace zelvik
