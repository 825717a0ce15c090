#include "terminal/terminal_routes.h"

#include "net/http_server.h"
#include "net/websocket.h"
#include "testing/fake_tools.h"
#include "testing/recorded_log.h"

#include <gmock/gmock.h>
#include <thread>

namespace zelvik::terminal {
namespace {

using ::testing::HasSubstr;

struct TerminalTest : ::testing::Test {
    TerminalTest() { terminals.registerRoutes(routes); }
    ~TerminalTest() override { server->shutdown(std::chrono::seconds(1)); }

    Result<std::unique_ptr<http::WebSocket>> open(std::string_view cli) const
    {
        return http::connectWebSocket(
            limit, fmt::format("ws://127.0.0.1:{}/code-agent/terminal?cli={}", server->port(), cli));
    }

    // Collects output until the text appears.
    std::string waitFor(http::WebSocket& page, std::string_view text) const
    {
        std::string output;
        while (!output.contains(text)) {
            auto const message = page.receive(limit);
            if (!message)
                return output + "\nclosed: " + message.error().text();
            output += message->data;
        }
        return output;
    }

    Context const limit = Context::background().withTimeout(std::chrono::seconds(30));
    testing::FakeTools tools;
    testing::RecordedLog log;
    launch::ToolLauncher launcher { log, launch::Environment(tools.environment()) };
    ConfigStore config { tools.home() / "config.json", { .local_data_dir = (tools.home() / "data").native() } };
    TerminalRoutes terminals { config, launcher };
    api::RouteTable routes;
    std::unique_ptr<http::Server> const server = http::Server::listen(
        0, [this](http::Request& request, http::Reply& reply) { routes.serve(request, reply); }, silentLog())
                                                     .value();
    std::jthread const serving { [this] { (void)server->serve(); } };
};

TEST_F(TerminalTest, RunsAShellInTheChatFolderAndFollowsTheSize)
{
    tools.add("codex");
    auto const page = open("Codex").value();
    ASSERT_TRUE(page->sendText(R"({"type":"resize","cols":5000,"rows":40})"));
    ASSERT_TRUE(page->sendText(R"({"type":"resize","cols":90,"rows":0})"));
    ASSERT_TRUE(
        page->sendBinary("PATH=$PATH:/usr/bin:/bin; pwd; stty size; test -t 0 && echo is-a-$((1+1))-terminal\r"));
    auto const output = waitFor(*page, "is-a-2-terminal");
    EXPECT_THAT(output, HasSubstr("/data/chat-cli"));
    EXPECT_THAT(output, HasSubstr("40 1000"));

    EXPECT_EQ(terminals.runningPrograms(), 0) << "the shell waits for a command";
    ASSERT_TRUE(page->sendBinary("sleep 1000\r"));
    while (terminals.runningPrograms() != 1)
        ASSERT_TRUE(limit.sleep(std::chrono::milliseconds(1)));
    ASSERT_TRUE(page->sendBinary("\x03"));
    while (terminals.runningPrograms() != 0)
        ASSERT_TRUE(limit.sleep(std::chrono::milliseconds(1)));

    ASSERT_TRUE(page->sendBinary("exit 3\r"));
    EXPECT_THAT(waitFor(*page, "never"), HasSubstr(R"({"code":0,"type":"exit"})"));
}

TEST_F(TerminalTest, ReportsAMissingToolInsideTheSocket)
{
    auto const page = open("codex").value();
    EXPECT_THAT(waitFor(*page, "never"), HasSubstr("codex CLI not found"));
    EXPECT_TRUE(open("cursor").error().is(Cause::HttpStatus));
}

} // namespace
} // namespace zelvik::terminal
