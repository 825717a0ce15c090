// Coding tools that are shell scripts, on a PATH of their own. They answer as the real ones do when asked for their
// version and sign-in, and record every call.
//
//     FakeTools tools;
//     tools.add("codex", { .signedIn = false });
//     launch::ToolLauncher launcher(log, launch::Environment(tools.environment()));
//     …
//     EXPECT_THAT(tools.calls("codex"), ElementsAre("--version", "login status"));
#pragma once

#include "testing/temporary_home.h"

#include <string>
#include <string_view>
#include <vector>

namespace zelvik::testing {

struct FakeTool {
    std::string version = "1.0.0";
    bool signedIn = true;
    std::string script; // shell code for all other calls, with the tool's environment and /usr/bin in PATH
};

class FakeTools {
public:
    // Adds or replaces a program: "claude", "codex", "cursor-agent", "opencode", or any other, such as "wsl.exe".
    void add(std::string const& program, FakeTool const& = {});
    void remove(std::string const& program);

    Path path(std::string const& program) const { return home_ / "bin" / program; }
    Path const& home() const { return home_.path(); }

    // HOME, PATH and TMPDIR, which contain nothing of this computer.
    std::vector<std::string> environment() const;

    // The arguments of each call so far, joined with blanks.
    std::vector<std::string> calls(std::string const& program) const;

private:
    TemporaryHome const home_;
};

} // namespace zelvik::testing
