#include "platform/program.h"

#include "base/queue.h"

#include <array>
#include <climits>
#include <csignal>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

namespace zelvik {
namespace {

using namespace std::chrono_literals;

struct Pipe {
    Pipe() { EXPECT_EQ(pipe2(ends.data(), O_CLOEXEC), 0); }
    ~Pipe()
    {
        close(reading());
        closeWriting();
    }
    int reading() const { return ends[0]; }
    int writing() const { return ends[1]; }
    void closeWriting() { close(std::exchange(ends[1], -1)); }

    std::array<int, 2> ends;
};

TEST(Program, OpensMissingStandardStreams)
{
    auto startedWithoutStreams = [] {
        close(STDIN_FILENO);
        close(STDERR_FILENO);
        openStandardStreams();
        exitNow(open("/dev/null", O_RDONLY) > STDERR_FILENO ? 0 : 1);
    };
    EXPECT_EXIT(startedWithoutStreams(), ::testing::ExitedWithCode(0), "");
}

TEST(TerminationWatch, CallsOnceForTheFirstSignal)
{
    Queue<int> calls(10);
    {
        TerminationWatch const watch([&] { calls.tryPush(1); });
        kill(getpid(), SIGTERM);
        EXPECT_TRUE(calls.pop(Context::background().withTimeout(60s)));
        for (int const signal : { SIGINT, SIGHUP, SIGTERM })
            kill(getpid(), signal);
    }
    kill(getpid(), SIGTERM); // ignored
    {
        TerminationWatch const unused([&] { calls.tryPush(2); });
    }
    EXPECT_TRUE(calls.drain().empty());
}

TEST(LineReader, ReturnsWholeLines)
{
    Pipe pipe;
    LineReader reader(pipe.reading());
    auto const context = Context::background();

    ASSERT_TRUE(writeAll(pipe.writing(), "one\n\ntwo\r\nthr"));
    EXPECT_EQ(reader.next(context).value(), "one\n");
    EXPECT_EQ(reader.next(context).value(), "\n");
    EXPECT_EQ(reader.next(context).value(), "two\r\n");
    ASSERT_TRUE(writeAll(pipe.writing(), "ee\nunfinished"));
    EXPECT_EQ(reader.next(context).value(), "three\n");
    pipe.closeWriting();
    EXPECT_TRUE(reader.next(context).error().is(Cause::Closed));
}

TEST(LineReader, ReadsLongAndManyLines)
{
    Pipe pipe;
    std::string const longLine = std::string(30 << 20, 'x') + "\n";
    constexpr int shortLines = 200'000;
    std::jthread writer([&] {
        EXPECT_TRUE(writeAll(pipe.writing(), longLine));
        std::string many;
        for (int i = 0; i < shortLines; ++i)
            many += std::to_string(i) + "\n";
        EXPECT_TRUE(writeAll(pipe.writing(), many));
    });

    LineReader reader(pipe.reading());
    EXPECT_TRUE(reader.next(Context::background()).value() == longLine);
    for (int i = 0; i < shortLines; ++i)
        ASSERT_EQ(reader.next(Context::background()).value(), std::to_string(i) + "\n");
}

TEST(LineReader, WakesWhenItsContextEnds)
{
    Pipe pipe;
    LineReader reader(pipe.reading());
    Cancellation cancellation(Context::background());
    {
        std::jthread waiting([&] {
            EXPECT_TRUE(reader.next(cancellation.context()).error().is(Cause::Cancelled)) << "not the end of input";
        });
        cancellation.cancel();
    }
    EXPECT_TRUE(reader.next(Context::background().withTimeout(1ms)).error().is(Cause::DeadlineExceeded));

    ASSERT_TRUE(writeAll(pipe.writing(), "line\n"));
    EXPECT_TRUE(reader.next(cancellation.context()).error().is(Cause::Cancelled));
    EXPECT_EQ(reader.next(Context::background()).value(), "line\n") << "nothing is lost";
}

TEST(WriteAll, FailsWhenTheReaderIsGone)
{
    ignoreBrokenPipes();
    Pipe pipe;
    close(std::exchange(pipe.ends[0], -1));
    EXPECT_TRUE(writeAll(pipe.writing(), "x").error().is(Cause::Closed));
}

TEST(WriteAll, WaitsForRoomInANonBlockingStream)
{
    Pipe pipe;
    ASSERT_EQ(fcntl(pipe.writing(), F_SETFL, O_NONBLOCK), 0);
    std::string const line = std::string(1 << 20, 'x') + "\n"; // more than the pipe holds
    std::jthread writer([&] { EXPECT_TRUE(writeAll(pipe.writing(), line)); });
    LineReader reader(pipe.reading());
    EXPECT_TRUE(reader.next(Context::background()).value() == line);
}

TEST(WriteAll, WritesInOnePieceWhatFits)
{
    Cancellation cancellation(Context::background());
    std::string const line(50'000, 'x');
    for (int i = 0; i < 20; ++i) {
        Pipe pipe;
        std::jthread writing([&] { EXPECT_TRUE(writeAll(pipe.writing(), line, cancellation.context())); });
        std::string received(line.size(), ' ');
        ASSERT_EQ(read(pipe.reading(), received.data(), received.size()), std::ssize(line));
    }
}

TEST(WriteAll, StopsWaitingWhenItsContextEnds)
{
    Pipe pipe;
    Cancellation cancellation(Context::background());
    {
        std::jthread writing([&] {
            std::string const line(1 << 20, 'x'); // more than the pipe holds
            EXPECT_TRUE(writeAll(pipe.writing(), line, cancellation.context()).error().is(Cause::Cancelled));
        });
        std::this_thread::sleep_for(20ms);
        cancellation.cancel();
    }
    std::string kept(1 << 20, ' ');
    ASSERT_GT(read(pipe.reading(), kept.data(), kept.size()), PIPE_BUF);
    EXPECT_TRUE(writeAll(pipe.writing(), "there is room", cancellation.context()));
}

} // namespace
} // namespace zelvik
