// The /ai-runtime routes on a scripted provider, for this folder's tests.
#pragma once

#include "base/text.h"
#include "runtime/test_runtime.h"
#include "sessions/sessions.h"
#include "testing/recorded_log.h"

#include <future>
#include <thread>

namespace zelvik::testing {

class TestSessions : public TestRuntime {
protected:
    using Admission = runtime::localAIRuntimeAdmission;
    using Turn = FakeAdapter::Turn;

    TestSessions()
    {
        runtime.registry.Register(Context::background(), provider).value();
        sessions.registerRoutes(routes);
    }

    http::RecordedReply call(
        std::string method, std::string const& path, std::string body = {}, std::string accept = {})
    {
        http::Request request(std::move(method), "/ai-runtime/" + path, std::move(body));
        request.headers.set("Origin", "zelvik-app://localhost");
        request.headers.set("Accept", std::move(accept));
        request.context = client.context();
        http::RecordedReply reply;
        routes.serve(request, reply);
        return reply;
    }

    // To an operation of the session.
    http::RecordedReply post(std::string const& operation, json::Object const& body)
    {
        return call("POST", fmt::format("session/{}/{}", session.ID, operation), json::encode(body));
    }

    json::Object turnBody(std::string requestId, json::Object more = {}) const
    {
        more.insert({ { "SegmentID", session.SegmentID }, { "RequestID", std::move(requestId) }, { "Profile", "chat" },
            { "Operation", "respond" }, { "Input", "Hi" } });
        return more;
    }

    // Runs a turn and returns its frames.
    Lines turn(std::string requestId, json::Object more = {})
    {
        return frames(post("turn", turnBody(std::move(requestId), std::move(more))));
    }

    std::future<Lines> startTurn(std::string requestId)
    {
        return std::async(std::launch::async, [=, this] { return turn(requestId); });
    }

    // The outline of each event, and "done" for the done frame.
    static Lines frames(http::RecordedReply const& reply)
    {
        EXPECT_EQ(reply.headers.get("Content-Type"), "text/event-stream") << reply.body;
        Lines lines;
        for (auto const line : text::split(reply.body, '\n')) {
            if (line == "event: done")
                lines.push_back("done");
            else if (line.starts_with("data: {\""))
                lines.push_back(outline({ json::decode<airuntimeprotocol::EventEnvelope>(line.substr(6)).value() })[0]);
        }
        return lines;
    }

    static bool eventually(std::function<bool()> const& condition)
    {
        auto const context = Context::background().withTimeout(std::chrono::seconds(60));
        while (!condition() && context.sleep(std::chrono::milliseconds(2))) { }
        return condition();
    }

    bool waitForEvent(std::string const& line)
    {
        return eventually([&] { return std::ranges::count(storedEvents(session), line) > 0; });
    }

    std::string logged() { return text::join(diagnostics.take(), "\n"); }

    RecordedLog log;
    RecordedLog diagnostics;
    ConfigStore config { home / "config.json", { .tenant_id = 1, .user_id = 1, .local_data_dir = home.path() } };
    builder::ToolNonces nonces;
    generation::genRegistry generations;
    builder::BuilderEvents builderEvents { nonces, generations, silentLog() };
    std::shared_ptr<FakeAdapter> const provider = std::make_shared<FakeAdapter>();
    int catalogueRefreshes = 0;
    sessions::Sessions sessions { config, runtime, builderEvents, Context::background(), log, diagnostics,
        [this](Context const&) { ++catalogueRefreshes; } };
    api::RouteTable routes;
    Cancellation client { Context::background() }; // of every call
    Admission session = admit();
};

} // namespace zelvik::testing
