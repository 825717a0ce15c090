// A fixture with the adapter on a scripted agent.
#pragma once

#include "services/airuntime/adapters/cursor/cursor_adapter.h"
#include "services/airuntime/rpc_process.h"
#include "testing/error_text.h"
#include "testing/fake_adapter.h"
#include "testing/fake_cursor_agent.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>

namespace zelvik::airuntime::cursor {

using namespace airuntimeprotocol;
using namespace std::chrono_literals;
using testing::CursorAgentScript;
using testing::CursorAgentStep;
using ::testing::ElementsAre;
using testing::errorText;
using ::testing::IsEmpty;
using testing::outline;
using testing::readAllEvents;
using ::testing::SizeIs;

inline CursorAgentStep update(std::string json)
{
    return { .update = { std::move(json) } };
}

struct CursorAdapterTest : ::testing::Test {
    CursorAdapterTest()
    {
        config.Instance = testing::sampleProviderInstance("cursor-desktop");
        config.Instance.Provider = "cursor";
        config.Instance.Models.clear();
        config.Instance.Health.Version.clear();
        config.WorkingDirectory = home.path();
        config.ResumeVerified = true;
    }

    std::unique_ptr<RPCTransport> connect() const
    {
        // The agent process gets only HOME, set to the temporary directory, so the settings of the
        // machine that runs the tests can't influence it.
        return startManagedRPCProcess({ .program = agent->program(),
                                          .arguments = { "acp" },
                                          .environment = { "HOME=" + home.path().string() },
                                          .inheritEnvironment = false },
            {})
            .value();
    }

    void start(CursorAgentScript const& script = {})
    {
        // The agent has to exist before connect, which runs its program.
        agent.emplace(home / "bin", script);
        config.Transport = connect();
        // This moves the configuration away, so a test calls start once and makes its changes to
        // config before that.
        adapter = New(std::move(config), silentLog(), systemClock()).value();
    }

    std::vector<EventEnvelope> run()
    {
        auto handle = adapter->Start(context, request).value();
        return readAllEvents(handle.Events);
    }

    // Reads up to the first event of this kind.
    EventEnvelope waitFor(EventStream& events, std::string_view kind)
    {
        // Events of other kinds are dropped on the way, so a test has to wait for events in the
        // order in which they come.
        while (true) {
            auto event = events.next(context).value();
            if (event.Kind == kind)
                return event;
        }
    }

    json::Value lastResponse() const
    {
        // Messages with a method are the adapter's own requests and notifications. The value stays
        // null when the agent has received no response yet.
        json::Value last;
        for (auto const& message : agent->received()) {
            if (!message.find("method"))
                last = message;
        }
        return last;
    }

    // Limits all waiting in a test, so that a missing event fails it instead of hanging.
    Context const context = Context::background().withTimeout(100s);
    // Members are destroyed in reverse order: the adapter goes first, then the agent, and last the
    // directory that holds the agent's program.
    testing::TemporaryHome const home;
    Config config;
    ExecutionRequest request = testing::sampleExecutionRequest();
    std::optional<testing::FakeCursorAgent> agent;
    std::shared_ptr<Adapter> adapter;
};

} // namespace zelvik::airuntime::cursor
