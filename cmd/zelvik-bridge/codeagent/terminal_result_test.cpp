#include "codeagent/terminal_result.h"

#include "net/http_server.h"
#include "testing/recorded_log.h"
#include "testing/test_clock.h"

#include <gmock/gmock.h>
#include <thread>

namespace zelvik::codeagent {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

TEST(TerminalResult, IsSentUntilTheCloudAcceptsIt)
{
    std::atomic<int> failures = 0; // of the next requests
    testing::RecordedLog received;
    auto const server = http::Server::listen(
        0,
        [&](http::Request& request, http::Reply& reply) {
            EXPECT_EQ(request.headers.get("X-Code-Agent-Terminal-Result-Token"), "t0ken");
            received.write(request.body(1 << 20).value_or(""));
            reply.send(failures-- > 0 ? 500 : 204, " busy ");
        },
        silentLog())
                            .value();
    std::jthread const serving([&] { (void)server->serve(); });

    testing::RecordedLog log;
    testing::TestClock clock;
    // Returns the delays between the attempts.
    auto const post = [&](std::string token, int delayCount) {
        runs::codeAgentRun const run({ .ID = "run-7", .State = "done" },
            { .terminalResult = { fmt::format(" http://127.0.0.1:{}/result ", server->port()), std::move(token) } },
            {});
        std::jthread const sending([&] { postTerminalResult(Context::background(), run, log, clock); });
        std::vector<Duration> delays;
        while (std::ssize(delays) < delayCount) {
            delays.push_back(clock.waitForSleeper());
            clock.advance(delays.back());
        }
        return delays;
    };

    failures = 1;
    post(" t0ken ", 1);
    EXPECT_THAT(received.take(), ElementsAre(HasSubstr(R"({"Run":{"id":"run-7",)"), HasSubstr("run-7")));
    EXPECT_THAT(log.take(), IsEmpty());

    failures = 4;
    EXPECT_THAT(post("t0ken", 3), ElementsAre(1s, 5s, 15s));
    EXPECT_THAT(log.take(),
        ElementsAre("[code-agent] terminal-result callback failed run=run-7 after 4 attempts: HTTP 500: busy"));

    received.take();
    post(" ", 0);
    EXPECT_THAT(received.take(), IsEmpty());
    server->shutdown(0s);
}

} // namespace
} // namespace zelvik::codeagent
