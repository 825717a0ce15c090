// A person's computer with Zelvik on it: a screen, a home, a cloud to sign in to.
#pragma once

#include "e2e/browser_page.h"
#include "e2e/screen.h"
#include "testing/cloud.h"
#include "testing/recorded_log.h"
#include "testing/temporary_home.h"

namespace zelvik::testing {

class Workplace {
public:
    Workplace();
    ~Workplace(); // ends the shell, and looks for what it has left running

    TemporaryHome const home;
    Screen const screen;
    Cloud cloud;

    // What a sign-in link tells the shell.
    std::string sign_in_link() const;
    // As if somebody had signed in before. The bridge may then also write.
    void sign_in_before_start() const;

    Command shell_command(std::vector<std::string> arguments = {}) const;
    void start_shell(std::vector<std::string> arguments = {});
    Exit wait_for_end();    // of the shell
    Exit terminate_shell(); // as the end of a session does

    // The one that shows this address, by its end.
    BrowserPage page(std::string_view address_end = "localhost/") const { return { debugging_port_, address_end }; }

    // The programs that run in this home, in no order.
    std::vector<ProcessInfo> processes(std::string_view name = {}) const;
    void expect_nothing_runs() const;

private:
    int const debugging_port_;
    RecordedLog shell_log_; // shown when a test has failed
    std::unique_ptr<ChildProcess> shell_;
};

} // namespace zelvik::testing
