#include "core/console_log.h"
#include "core/diagnostic_log.h"

#include "base/text.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>
#include <set>
#include <thread>
#include <unistd.h>

namespace zelvik {
namespace {

using ::testing::AllOf;
using ::testing::MatchesRegex;
using testing::TemporaryHome;

std::string content(Path const& path)
{
    return readFile(path).value_or("(no file)");
}

TEST(ConsoleLog, WritesAWholeLineAtOnce)
{
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    ConsoleLog log(ends[1]);
    log("read {} pages", 3);
    log.write("with a line break\n");
    close(ends[1]);
    log("nobody reads this");

    char buffer[200];
    auto const size = read(ends[0], buffer, sizeof buffer);
    close(ends[0]);
    ASSERT_GT(size, 0);
    EXPECT_THAT(std::string(buffer, std::size_t(size)),
        MatchesRegex("\\[zelvik-bridge\\] ..../../.. ..:..:..\\....... read 3 pages\n"
                     "\\[zelvik-bridge\\] ..../../.. ..:..:..\\....... with a line break\n"));
}

TEST(ConsoleLog, DoesNotBlockWhenItIsNotRead)
{
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    ConsoleLog log(ends[1]);
    auto const start = SteadyClock::now();
    std::string const line(1000, 'x');
    for (int i = 0; i < 200; ++i) // the pipe's buffer holds about sixty
        log.write(line);
    EXPECT_LT(SteadyClock::now() - start, std::chrono::seconds(5)) << "only the first dropped line waits";

    std::string buffer(100'000, ' ');
    while (read(ends[0], buffer.data(), buffer.size()) == ssize_t(buffer.size())) { }
    log.write("somebody reads again");
    auto const size = read(ends[0], buffer.data(), buffer.size());
    EXPECT_TRUE(std::string_view(buffer).substr(0, std::size_t(size)).ends_with("somebody reads again\n"));
    close(ends[0]);
    close(ends[1]);
}

TEST(DiagnosticLog, RotatesBeforeExceedingTheLimit)
{
    TemporaryHome const home;
    auto const path = home / "a.log";
    auto const log = newRotatingLogWriter(path, 10).value();
    EXPECT_EQ(content(path), "");

    ASSERT_TRUE(log->Write("longer than the limit\n"));
    EXPECT_EQ(content(path), "longer than the limit\n") << "an empty file is never rotated";
    EXPECT_EQ(content(home / "a.log.1"), "(no file)");
    ASSERT_TRUE(log->Write("12345\n"));
    ASSERT_TRUE(log->Write("789\n"));
    EXPECT_EQ(content(path), "12345\n789\n") << "exactly at the limit";
    ASSERT_TRUE(log->Write("\n"));
    EXPECT_EQ(content(path), "\n");
    EXPECT_EQ(content(home / "a.log.1"), "12345\n789\n") << "one backup, the newest";

    log->Close();
    log->Close();
    EXPECT_TRUE(log->Write("late").error().is(Cause::Closed));
    EXPECT_EQ(newRotatingLogWriter(path, 0).error().text(), "max log size must be positive");
}

TEST(DiagnosticLog, WritersThatShareAFileLoseNothing)
{
    constexpr int writers = 4;
    constexpr int lines = 250;
    TemporaryHome const home;
    auto const path = home / "a.log";
    {
        std::vector<std::jthread> threads;
        for (int writer = 0; writer < writers; ++writer)
            threads.emplace_back([&, writer] {
                auto const log = newRotatingLogWriter(path, 6000).value(); // rotates once
                for (int line = 0; line < lines; ++line)
                    EXPECT_TRUE(log->Write(fmt::format("{} {:07}\n", writer, line)));
            });
    }
    auto const all = content(home / "a.log.1") + content(path);
    EXPECT_EQ(all.size(), std::size_t(writers * lines * 10));
    auto const found = text::split(all, '\n');
    EXPECT_EQ(std::set(found.begin(), found.end()).size(), std::size_t(writers * lines + 1))
        << "plus the empty string after the last line";
}

TEST(DiagnosticLog, StdioBridgesUseASeparateFile)
{
    TemporaryHome const home;
    struct Case {
        std::string_view mode;
        std::string_view file;
    };
    for (auto const& [mode, file] : { Case { "stdio", "zelvik-bridge-tools.log" },
             Case { "daemon", "zelvik-bridge.log" }, Case { "STDIO", "zelvik-bridge.log" } }) {
        auto const log = newBridgeDiagnosticLog(home / "data", mode);
        ASSERT_TRUE(log) << log.error().text();
        EXPECT_EQ((*log)->path(), home / "data/logs" / file);
        (**log)("bridge_started mode={}", text::quote(mode));
        EXPECT_THAT(content((*log)->path()),
            MatchesRegex("(.*\n)?\\[zelvik-diagnostic\\] ..../../.. ..:..:..\\....... bridge_started mode=\""
                + std::string(mode) + "\"\n"));
        (*log)->close();
    }
    ASSERT_TRUE(createFile(home / "file", "", Access::Private));
    EXPECT_FALSE(newBridgeDiagnosticLog(home / "file", "stdio"));
}

} // namespace
} // namespace zelvik
