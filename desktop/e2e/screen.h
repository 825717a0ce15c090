// A screen in memory, with a keyboard.
#pragma once

#include "platform/child_process.h"

#include <gtest/gtest.h>

namespace zelvik::testing {

class Screen {
public:
    Screen();

    std::string const& display() const { return display_; } // ":7"

    void press(std::string const& keys) const; // "ctrl+shift+n", wherever the focus is
    // As the cross in its corner does.
    void close_window(std::string const& title) const;
    void go_away() const { server_->terminate(); } // as it may when the person logs out

private:
    std::string run_xdotool(std::vector<std::string> arguments) const;

    std::unique_ptr<ChildProcess> server_;
    std::string display_;
};

} // namespace zelvik::testing
