#include "benchmarks.h"
#include "figures.h"
#include "net/websocket.h"
#include "platform/pseudo_terminal.h"
#include "programs.h"
#include "testing/fake_tools.h"

namespace zelvik::bench {

using namespace std::chrono_literals;

namespace {

constexpr int lines = 500'000;
constexpr std::string_view line = "[ 42%] Building CXX object kettle/CMakeFiles/kettle.dir/descale.cpp.o\n";
constexpr std::size_t outputSize = lines * (line.size() + 1); // the terminal ends each line with "\r\n"

// Reads until the shell has ended. `next` returns the number of bytes that it has read.
Result<double> megabytesPerSecond(std::function<Result<std::size_t>()> const& next)
{
    std::size_t total = 0;
    auto const milliseconds = timed([&] {
        while (auto const size = next())
            total += *size;
    });
    if (total < outputSize)
        return fail("only {} of {} bytes arrived", total, outputSize);
    return double(total) / 1000 / milliseconds;
}

Result<double> throughDaemon(LocalServer const& daemon, std::string_view command)
{
    auto const context = Context::background().withTimeout(60s);
    auto const url = fmt::format("ws://127.0.0.1:{}/code-agent/terminal?cli=codex", daemon.port());
    auto const terminal = TRY(http::connectWebSocket(context, url));
    TRY(terminal->sendBinary(command));
    return megabytesPerSecond([&]() -> Result<std::size_t> { return TRY(terminal->receive(context)).data.size(); });
}

Result<double> directly(std::vector<std::string> const& environment, std::string_view command)
{
    auto const context = Context::background().withTimeout(60s);
    auto const terminal = TRY(PseudoTerminal::start(
        { .program = "/bin/sh", .environment = environment, .inheritEnvironment = false }, TerminalSize()));
    TRY(terminal->write(command, context));
    std::vector<char> buffer(32 << 10);
    return megabytesPerSecond([&] { return terminal->read(buffer.data(), buffer.size(), context); });
}

Result<> measureTerminal()
{
    testing::FakeTools tools;
    tools.add("codex", { .script = "exit 1" });
    std::string output;
    for (int i = 0; i < lines; ++i)
        output += line;
    auto const file = tools.home() / "output";
    TRY(createFile(file, output, Access::Private));
    auto const command = fmt::format("exec /bin/cat '{}'\n", file.native());

    auto const daemon = TRY(LocalServer::start(bridge(tools.home(), { "--mode", "daemon", "--port", "0" })));
    std::vector<double> ours, direct;
    for (int round = 0; round < 9; ++round) {
        direct.push_back(TRY(directly(tools.environment(), command)));
        ours.push_back(TRY(throughDaemon(*daemon, command)));
    }
    auto const rate = [](double perSecond) { return fmt::format("{:.0f} MB/s", perSecond); };
    auto const limit = median(direct) / 2;
    print({ "Terminal output", rate(median(ours)), rate(median(direct)), "the pseudo terminal itself",
        "0.5 x = " + rate(limit), median(ours) >= limit });
    return {};
}

Benchmark const benchmark("terminal", measureTerminal);

} // namespace

} // namespace zelvik::bench
