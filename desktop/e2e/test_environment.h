// The environment of an end-to-end test: a virtual display, a temporary home and the sample cloud.
#pragma once

#include "e2e/browser_page.h"
#include "e2e/screen.h"
#include "platform/socket.h"
#include "testing/cloud.h"
#include "testing/recorded_log.h"
#include "testing/temporary_home.h"

namespace zelvik::testing {

Path built_shell();
Path scripted_shell(); // its bridge has scripted providers

// A free port that no other process gets before the web engine listens on it: this socket has it, but doesn't listen.
class ReservedPort {
public:
    ReservedPort();
    int number() const { return number_; }

private:
    Socket socket_;
    int number_ = 0;
};

class TestEnvironment {
public:
    TestEnvironment();
    ~TestEnvironment(); // terminates the shell and fails the test if processes are left

    TemporaryHome const home;
    Screen const screen;
    Workspace const workspace; // the cloud's initial contents
    Cloud cloud;

    // A deep link that signs in to the sample cloud.
    std::string sign_in_link() const;
    // Writes a signed-in bridge configuration with writing enabled, and with the given further settings.
    void sign_in_before_start(json::Object settings = {}) const;

    std::vector<std::string> shell_environment; // further "NAME=value" entries for start_shell()

    Path shell_program = built_shell();

    Command shell_command(std::vector<std::string> arguments = {}) const;
    void start_shell(std::vector<std::string> arguments = {});
    Exit wait_for_exit();
    Exit terminate_shell(); // sends SIGTERM and waits

    // The page whose URL ends with `url_suffix`.
    BrowserPage page(std::string_view url_suffix = "localhost/") const
    {
        return { debugging_port_.number(), url_suffix };
    }

    // The processes whose HOME is this environment's, optionally filtered by program name. Unordered.
    std::vector<ProcessInfo> processes(std::string_view name = {}) const;
    void expect_no_processes() const;

private:
    ReservedPort const debugging_port_;
    RecordedLog shell_log_; // shown when a test has failed
    std::unique_ptr<ChildProcess> shell_;
};

// Fills the page's localStorage with conversations of 4 kB, as earlier versions kept them there. Returns their number.
int fill_local_storage(BrowserPage&);

} // namespace zelvik::testing
