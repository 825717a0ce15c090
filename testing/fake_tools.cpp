#include "testing/fake_tools.h"

#include "base/text.h"
#include "testing/script.h"

namespace zelvik::testing {

namespace {

// What the sign-in status command prints when the user is signed out, and its exit status.
struct StatusCommand {
    std::string_view program;
    std::string_view arguments;
    std::string_view signedIn;
    std::string_view signedOut;
};
constexpr StatusCommand statusCommands[] = {
    { "claude", "auth status", R"(echo '{"loggedIn": true}'; exit 0)", R"(echo '{"loggedIn": false}'; exit 1)" },
    { "codex", "login status", "echo 'Logged in using ChatGPT' >&2; exit 0", "echo 'Not logged in' >&2; exit 1" },
    { "cursor-agent", "status", "echo 'Logged in'; exit 0", "echo 'Not logged in'; exit 0" },
    { "opencode", "auth list", "echo '1 credentials'; exit 0", "echo '0 credentials'; exit 0" },
};

} // namespace

void FakeTools::add(std::string const& program, FakeTool const& tool)
{
    std::string script
        = fmt::format("echo \"$*\" >>'{}.calls'\nPATH=$PATH:/usr/bin:/bin\ncase \"$*\" in\n", path(program).native());
    script += fmt::format("--version) echo '{}'; exit 0;;\n", tool.version);
    for (auto const& status : statusCommands) {
        if (status.program == program)
            script += fmt::format("'{}') {};;\n", status.arguments, tool.signedIn ? status.signedIn : status.signedOut);
    }
    remove(program);
    addProgram(path(program), script + "esac\n" + tool.script);
}

void FakeTools::remove(std::string const& program)
{
    EXPECT_TRUE(removeAll(path(program)));
}

std::vector<std::string> FakeTools::environment() const
{
    auto const& folder = home().native();
    return { "HOME=" + folder, "PATH=" + folder + "/bin", "TMPDIR=" + folder };
}

std::vector<std::string> FakeTools::calls(std::string const& program) const
{
    auto const recorded = readFile(path(program + ".calls")).value_or("");
    std::vector<std::string> lines;
    for (auto const line : text::split(recorded, '\n'))
        lines.emplace_back(line);
    lines.pop_back(); // after the last line break
    return lines;
}

} // namespace zelvik::testing
