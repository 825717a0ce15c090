#include "e2e/workplace.h"

#include "base/percent.h"
#include "platform/socket.h"
#include "testing/sample_workspace.h"

#include <thread>

namespace zelvik::testing {

using namespace std::chrono_literals;

// Nobody else takes it in the next moment: the system hands out such ports in turn.
static int free_port()
{
    return Listener::open(0).value().port();
}

Workplace::Workplace()
    : cloud(readSampleWorkspace(ZELVIK_SAMPLE_WORKSPACE).value())
    , debugging_port_(free_port())
{
}

Workplace::~Workplace()
{
    if (shell_ && shell_->id() != 0) {
        EXPECT_EQ(terminate_shell().status, 0);
    }
    expect_nothing_runs();
    if (::testing::Test::HasFailure()) {
        for (auto const& line : shell_log_.take())
            fmt::print("{}\n", line);
    }
}

void Workplace::expect_nothing_runs() const
{
    // The engine's helpers take a moment to see that it has gone.
    for (auto const context = Context::background().withTimeout(5s); !processes().empty() && context.sleep(10ms);) { }
    for (auto const& left : processes()) {
        ADD_FAILURE() << left.program << " is left running";
        killProcessTree(left.id);
    }
}

std::string Workplace::sign_in_link() const
{
    return fmt::format("zelvik://magic-login?api_base={}&access_token={}&tenant_id=1&user_id=1",
        text::percentEncode(cloud.base()), cloud.token);
}

void Workplace::sign_in_before_start() const
{
    Path const folder = home / "AppData/Roaming/Zelvik";
    EXPECT_TRUE(makeFolder(folder, Access::Private));
    json::Value const config = json::Object { { "api_base", cloud.base() }, { "access_token", cloud.token },
        { "tenant_id", 1 }, { "user_id", 1 }, { "write_enabled", true } };
    EXPECT_TRUE(replaceFile(folder / "config.json", json::encode(config), Access::Private));
}

Command Workplace::shell_command(std::vector<std::string> arguments) const
{
    return { .program = ZELVIK_SHELL,
        .arguments = std::move(arguments),
        .environment = { "HOME=" + home.path().native(),
            "APPDATA=", "LOCALAPPDATA=", "XDG_RUNTIME_DIR=", "DISPLAY=" + screen.display(), "QT_QPA_PLATFORM=xcb",
            "QTWEBENGINE_DISABLE_SANDBOX=1", fmt::format("QTWEBENGINE_REMOTE_DEBUGGING={}", debugging_port_) } };
}

void Workplace::start_shell(std::vector<std::string> arguments)
{
    auto const log = [this](std::string_view line) { shell_log_.write(line); };
    shell_
        = ChildProcess::start(shell_command(std::move(arguments)), { .onOutputLine = log, .onErrorLine = log }).value();
}

Exit Workplace::wait_for_end()
{
    auto const exit = shell_->wait(Context::background().withTimeout(30s));
    EXPECT_TRUE(exit) << "the shell still runs";
    return exit.value_or(Exit { .status = -1 });
}

Exit Workplace::terminate_shell()
{
    shell_->terminate();
    return wait_for_end();
}

std::vector<ProcessInfo> Workplace::processes(std::string_view name) const
{
    auto processes = ownProcesses();
    std::erase_if(processes, [&](ProcessInfo const& process) {
        return environmentOf(process.id, "HOME") != home.path()
            || (!name.empty() && process.program.filename() != name);
    });
    return processes;
}

} // namespace zelvik::testing
