#include "mcp/server.h"

#include "base/log.h"
#include "base/queue.h"
#include "base/text.h"
#include "net/http.h"
#include "platform/program.h"
#include "testing/test_clock.h"

#include <algorithm>
#include <gmock/gmock.h>
#include <thread>
#include <unistd.h>

namespace zelvik::mcp {
namespace {

using ::testing::HasSubstr;

// Tools that return their group's name and their own.
struct EchoGroup : ToolGroup {
    EchoGroup(std::string groupName, std::vector<std::string> toolNames)
        : group(std::move(groupName))
        , names(std::move(toolNames))
    {
    }

    std::vector<toolDefinition> definitions(Context const&) override
    {
        std::vector<toolDefinition> all;
        for (auto const& name : names)
            all.push_back(json::Object { { "name", name }, { "description", group } });
        return all;
    }

    std::optional<Result<mcpResult>> call(
        Context const&, std::string const& name, json::Object const& arguments) override
    {
        if (std::ranges::find(names, name) == names.end())
            return std::nullopt;
        if (arguments.contains("fail"))
            return fail(Error(name + " failed").withDetail(Hint { arguments.contains("why") ? "It rains." : "" }));
        return textResult(group + "/" + name);
    }

    std::string const group;
    std::vector<std::string> const names;
};

struct OnePrompt : PromptSource {
    std::string alwaysOnInstructions(Context const&) override { return instructions; }
    std::vector<Prompt> prompts() override { return { { "compost", "How we compost", "" } }; }
    std::optional<Prompt> prompt(Context const&, std::string_view name) override
    {
        if (text::trim(name) != "compost")
            return std::nullopt;
        return Prompt { "compost", "How we compost", "# Compost" };
    }
    std::string instructions;
};

class Server : public ::testing::Test {
protected:
    EchoGroup wiki { "wiki", { "zelvik_search" } };
    EchoGroup web { "web", { "web_fetch" } };
    EchoGroup synced { "synced", { "zelvik_search", "weather" } };
    EchoGroup builder { "builder", { "paint" } };
    EchoGroup skills { "skills", { "load_skill" } };
    ToolCatalogue tools { { .wiki = &wiki, .synced = &synced, .builder = &builder, .skills = &skills, .web = &web } };
    OnePrompt prompts;
    std::vector<std::string> notified;
    MCPServer server { "1.2.3", tools, prompts,
        [&](std::string const& tool, mcpResult const&) { notified.push_back(tool); } };

    std::string send(std::string_view message)
    {
        auto const response = server.dispatch(Context::background(), *json::decode<rpcRequest>(message));
        return response ? json::encode(*response) : "";
    }
};

TEST_F(Server, DispatchesEveryMethod)
{
    struct {
        char const* message;
        char const* reply;
    } const cases[] = {
        { R"({"id":1,"method":"initialize","params":7})",
            R"({"jsonrpc":"2.0","id":1,"result":{"capabilities":{"prompts":{},"tools":{}},"protocolVersion":"2024-11-05","serverInfo":{"name":"zelvik-bridge","version":"1.2.3"}}})" },
        { R"({"method":"shutdown"})", R"({"jsonrpc":"2.0","result":{}})" },
        { R"({"id":null,"method":"shutdown"})", R"({"jsonrpc":"2.0","id":null,"result":{}})" },
        { R"({"id":"a<b","method":"ping"})", R"({"jsonrpc":"2.0","id":"a\u003cb","result":{}})" },
        { R"({"id":1,"method":"pong"})",
            R"({"jsonrpc":"2.0","id":1,"error":{"code":-32601,"message":"Method not found: pong"}})" },
        { R"({"method":"ping"})", "" },
        { R"({"id":7,"method":"notifications/initialized"})", "" },
        { R"({"id":7,"method":"notifications/cancelled"})", "" },
        { R"({"id":[1.0, 2],"method":"tools/call","params":{"name":"weather","arguments":null}})",
            R"({"jsonrpc":"2.0","id":[1.0,2],"result":{"content":[{"text":"synced/weather","type":"text"}]}})" },
        { R"({"id":2,"method":"tools/call","params":{"name":"weather","arguments":{"fail":1}}})",
            R"({"jsonrpc":"2.0","id":2,"result":{"content":[{"text":"weather failed","type":"text"}],"isError":true}})" },
        { R"({"id":2,"method":"tools/call","params":{"name":"weather","arguments":{"fail":1,"why":1}}})",
            R"({"jsonrpc":"2.0","id":2,"result":{"content":[{"text":"weather failed","type":"text"},{"text":"It rains.","type":"text"}],"isError":true}})" },
        { R"({"id":2,"method":"tools/call","params":{"name":"nope"}})",
            R"({"jsonrpc":"2.0","id":2,"result":{"content":[{"text":"unknown tool: nope","type":"text"}],"isError":true}})" },
        { R"({"id":2,"method":"tools/call"})",
            R"({"jsonrpc":"2.0","id":2,"error":{"code":-32602,"message":"Invalid params: unexpected end of JSON input"}})" },
        { R"({"id":2,"method":"tools/call","params":{"name":"x","arguments":[]}})",
            R"({"jsonrpc":"2.0","id":2,"error":{"code":-32602,"message":"Invalid params: \"arguments\": expected an object"}})" },
        { R"({"id":3,"method":"prompts/list"})",
            R"({"jsonrpc":"2.0","id":3,"result":{"prompts":[{"description":"How we compost","name":"compost"}]}})" },
        { R"({"id":3,"method":"prompts/get","params":{"name":" compost "}})",
            R"({"jsonrpc":"2.0","id":3,"result":{"description":"How we compost","messages":[{"content":{"text":"# Compost","type":"text"},"role":"user"}]}})" },
        { R"({"id":3,"method":"prompts/get","params":{"name":" x"}})",
            R"({"jsonrpc":"2.0","id":3,"error":{"code":-32602,"message":"unknown prompt: \" x\""}})" },
    };
    for (auto const& [message, reply] : cases)
        EXPECT_EQ(send(message), reply) << message;
    EXPECT_EQ(notified, std::vector<std::string> { "weather" }) << "not for failed calls";

    prompts.instructions = "Be kind.";
    EXPECT_NE(send(R"({"id":1,"method":"initialize"})").find(R"("instructions":"Be kind.")"), std::string::npos);
}

TEST_F(Server, ListsAndCallsToolsInDifferentOrders)
{
    auto const context = Context::background();
    std::string listed;
    for (auto const& tool : tools.definitions(context))
        listed += fmt::format("{}/{} ", tool.textAt("description"), tool.textAt("name"));
    EXPECT_EQ(listed, "wiki/zelvik_search synced/zelvik_search synced/weather builder/paint skills/load_skill ");

    EXPECT_EQ(*tools.call(context, "web_fetch", {}), textResult("web/web_fetch")) << "runs though it isn't listed";
    EXPECT_EQ(*tools.call(context, "zelvik_search", {}), textResult("wiki/zelvik_search"))
        << "the cloud can't shadow it";
    EXPECT_EQ(*tools.call(context, "load_skill", {}), textResult("skills/load_skill"));
    EXPECT_FALSE(tools.invokeTool(context, "load_skill", {})) << "the local chat has no skills";
    EXPECT_EQ(json::encode(tools.openAIToolSchemas(context)[1]),
        R"({"function":{"description":"web","name":"web_fetch","parameters":null},"type":"function"})");
}

TEST_F(Server, ServesLinesUntilTheInputEnds)
{
    int in[2], out[2];
    ASSERT_EQ(pipe(in) + pipe(out), 0);
    std::string_view const input = "\n[{\"jsonrpc\":\"2.0\",\"id\":1,\"method\":\"shutdown\"}]\n"
                                   "{\"jsonrpc\":\"1.0\",\"id\":4,\"method\":\"shutdown\"}\n"
                                   "{\"jsonrpc\":\"2.0\",\"method\":\"notifications/initialized\"}\n"
                                   "{\"jsonrpc\":\"2.0\",\"id\":5,\"method\":\"shutdown\"}\r\n"
                                   "{\"jsonrpc\":\"2.0\",\"id\":6,\"method\":\"shutdown\"}";
    ASSERT_EQ(write(in[1], input.data(), input.size()), ssize_t(input.size()));
    close(in[1]);
    EXPECT_TRUE(server.RunStdio(Context::background(), silentLog(), in[0], out[1]));
    char buffer[4096];
    std::string const output(buffer, std::size_t(read(out[0], buffer, sizeof buffer)));
    EXPECT_EQ(output,
        "{\"jsonrpc\":\"2.0\",\"error\":{\"code\":-32700,\"message\":\"Parse error\",\"data\":\"unexpected end of JSON "
        "input\"}}\n"
        "{\"jsonrpc\":\"2.0\",\"error\":{\"code\":-32700,\"message\":\"Parse error\",\"data\":\"expected an "
        "object\"}}\n"
        "{\"jsonrpc\":\"2.0\",\"id\":4,\"error\":{\"code\":-32600,\"message\":\"Invalid Request: jsonrpc must be "
        "'2.0'\"}}\n"
        "{\"jsonrpc\":\"2.0\",\"id\":5,\"result\":{}}\n");
    for (int descriptor : { in[0], out[0], out[1] })
        close(descriptor);
}

TEST_F(Server, StopsOnCancellationWhileBlockedOnTheClient)
{
    // The first client sends nothing; the second doesn't read its response, which exceeds the pipe's buffer.
    for (auto const& input :
        { std::string(), R"({"jsonrpc":"2.0","method":"shutdown","id":")" + std::string(1 << 20, 'x') + "\"}\n" }) {
        int in[2], out[2];
        ASSERT_EQ(pipe(in) + pipe(out), 0);
        Cancellation stop(Context::background());
        std::jthread serving([&] { EXPECT_TRUE(server.RunStdio(stop.context(), silentLog(), in[0], out[1])); });
        EXPECT_EQ(write(in[1], input.data(), input.size()), ssize_t(input.size()));
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        stop.cancel();
        serving.join();
        for (int descriptor : { in[0], in[1], out[0], out[1] })
            close(descriptor);
    }
}

// The server on two pipes, with a tool that runs until the test releases it.
class StdioServer : public ::testing::Test {
protected:
    struct SlowTool : ToolGroup {
        std::vector<toolDefinition> definitions(Context const&) override { return {}; }
        std::optional<Result<mcpResult>> call(
            Context const& context, std::string const& name, json::Object const&) override
        {
            started.tryPush(name);
            auto const released = release.pop(context);
            return released ? Result<mcpResult>(*released) : fail(released.error());
        }
        Queue<std::string> started { 2 };
        Queue<mcpResult> release { 1 };
    };

    struct Pipe {
        Pipe() { EXPECT_EQ(pipe(ends), 0); }
        ~Pipe()
        {
            close(ends[0]);
            closeInput();
        }
        void closeInput()
        {
            if (ends[1] >= 0)
                close(std::exchange(ends[1], -1));
        }
        int ends[2] = { -1, -1 };
    };

    ~StdioServer() override
    {
        in.closeInput();
        serving.join();
    }

    void send(std::string const& message) const
    {
        EXPECT_TRUE(writeAll(in.ends[1], R"({"jsonrpc":"2.0",)" + message + "}\n"));
    }
    void call(int id, std::string const& name) const
    {
        send(fmt::format(R"("id":{},"method":"tools/call","params":{{"name":"{}"}})", id, name));
    }
    std::string response() { return responses.next(timeout).value_or("none"); }

    SlowTool tool;
    ToolCatalogue const tools { { .wiki = &tool } };
    OnePrompt prompts;
    MCPServer const server { "1", tools, prompts, {} };
    testing::TestClock clock;
    Context const timeout = Context::background().withTimeout(std::chrono::seconds(30));
    Pipe in, out;
    LineReader responses { out.ends[0] };
    std::jthread serving { [&] {
        EXPECT_TRUE(server.RunStdio(timeout, silentLog(), in.ends[0], out.ends[1], clock));
    } };
};

TEST_F(StdioServer, CancelsACallThatKeepsRunningAfterItsInputWasClosed)
{
    call(1, "slow");
    call(2, "slow");
    ASSERT_TRUE(tool.started.pop(timeout));
    in.closeInput();
    auto const gracePeriod = clock.waitForSleeper();
    tool.release.tryPush(textResult("finished")); // the first call finishes within the grace period
    ASSERT_TRUE(tool.started.pop(timeout));
    clock.advance(gracePeriod);
    ASSERT_EQ(clock.waitForSleeper(), gracePeriod) << "the second call gets a grace period of its own";
    clock.advance(gracePeriod);
    EXPECT_THAT(response(), HasSubstr("finished"));
    EXPECT_THAT(response(), HasSubstr(R"("isError":true)"));
}

TEST_F(StdioServer, EndsACallThatTheClientHasGivenUp)
{
    call(1, "first");
    call(2, "second");
    call(3, "third");
    EXPECT_EQ(tool.started.pop(timeout), "first");
    send(R"("method":"notifications/cancelled","params":{"requestId":2})");
    send(R"("method":"notifications/cancelled","params":{"requestId":1,"reason":"timeout"})");
    EXPECT_EQ(tool.started.pop(timeout), "third") << "the second one never ran";
    tool.release.tryPush(textResult("done"));
    EXPECT_THAT(response(), HasSubstr(R"("id":3,)")) << "nobody waits for the others";
}

TEST_F(StdioServer, SendsResultsUnchanged)
{
    struct {
        mcpResult result;
        char const* received;
    } const cases[] = {
        { structuredResult("# Tea", json::Object { { "id", 7 } }),
            R"({"_meta":{"id":7},"content":[{"text":"# Tea","type":"text"}],"structuredContent":{"id":7}})" },
        { json::Object { { "structuredContent",
              json::Object { { "pages", json::Array { "![](data:image/png;base64,iVBO/+==)" } } } } },
            R"x({"structuredContent":{"pages":["![](data:image/png;base64,iVBO/+==)"]}})x" },
    };
    for (auto const& [result, received] : cases) {
        call(1, "read");
        tool.release.tryPush(result);
        EXPECT_EQ(response(), fmt::format(R"({{"jsonrpc":"2.0","id":1,"result":{}}})", received) + "\n");
    }
}

TEST_F(Server, ServesHttpRequests)
{
    struct {
        char const* method;
        char const* body;
        int status;
        char const* reply;
    } const cases[] = {
        { "POST", R"({"id":5,"method":"shutdown"} and more)", 200, "{\"jsonrpc\":\"2.0\",\"id\":5,\"result\":{}}\n" },
        { "POST", R"({"method":"notifications/initialized"})", 204, "" },
        { "POST", "[]", 400,
            "{\"jsonrpc\":\"2.0\",\"error\":{\"code\":-32700,\"message\":\"Parse error\",\"data\":\"expected an "
            "object\"}}\n" },
        { "GET", "", 405, "method not allowed\n" },
    };
    for (auto const& [method, body, status, expected] : cases) {
        http::Request request;
        request.method = method;
        request.path = "/mcp/messages";
        request.readBody = [sent = false, body = body]() mutable -> Result<std::string> {
            return std::exchange(sent, true) ? "" : body;
        };
        http::RecordedReply reply;
        server.handleMCPHTTP(request, reply);
        EXPECT_EQ(reply.status(), status);
        EXPECT_EQ(reply.body, expected);
    }
}

} // namespace
} // namespace zelvik::mcp
