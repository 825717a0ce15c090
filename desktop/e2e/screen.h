// A virtual X display (Xvfb) with keyboard input.
#pragma once

#include "platform/child_process.h"

#include <gtest/gtest.h>

namespace zelvik::testing {

class Screen {
public:
    Screen();

    std::string const& display() const { return display_; } // ":7"

    void press(std::string const& keys) const; // "ctrl+shift+n", sent to the focused window
    // Types as soon as the window is visible, which has to get the focus by itself.
    void type_at_once(std::string const& title, std::string const& text) const;
    // Waits for the window and sends WM_DELETE_WINDOW, like the close button.
    void close_window(std::string const& title) const;
    // Waits for the file dialog with this title, and chooses the path in it.
    void choose_file(std::string const& title, std::string const& path) const;
    void terminate() const { server_->terminate(); } // as on logout

private:
    std::string run_xdotool(std::vector<std::string> arguments) const;
    std::string wait_for_window(std::string const& title) const; // returns its number

    std::unique_ptr<ChildProcess> server_;
    std::string display_;
};

} // namespace zelvik::testing
