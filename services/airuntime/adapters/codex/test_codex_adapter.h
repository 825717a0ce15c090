// The Codex adapter on a fake codex program.
#pragma once

#include "base/log.h"
#include "services/airuntime/adapters/codex/codex_adapter.h"
#include "services/airuntime/rpc_process.h"
#include "testing/error_text.h"
#include "testing/fake_adapter.h"
#include "testing/fake_codex/fake_codex.h"
#include "testing/temporary_home.h"
#include "testing/test_clock.h"

#include <gmock/gmock.h>

namespace zelvik::airuntime::codex {

using namespace airuntimeprotocol;
using namespace std::chrono_literals;
using json::Object;
using testing::CodexScript;
using testing::CodexStep;
using ::testing::ElementsAre;
using testing::errorText;
using testing::FakeCodex;
using ::testing::IsEmpty;
using testing::outline;
using testing::readAllEvents;

inline ProviderInstance codexInstance()
{
    auto instance = testing::sampleProviderInstance("codex-desktop");
    instance.Provider = "codex";
    instance.Capabilities.ImageInput = true;
    instance.Models.clear();
    return instance;
}

inline ExecutionRequest codexRequest(std::string segmentId = "segment-1")
{
    auto request = testing::sampleExecutionRequest();
    request.SegmentID = std::move(segmentId);
    request.PermissionPosture = "auto";
    return request;
}

struct CodexAdapterTest : ::testing::Test {
    ~CodexAdapterTest() override { lifetime.cancel(); }

    void start(CodexScript const& script)
    {
        tool.emplace(home / "bin", script);
        Command const command { .program = tool->program(),
            .arguments = { "app-server" },
            .environment = { "PATH=/usr/bin:/bin" },
            .inheritEnvironment = false };
        config.Transport = startManagedRPCProcess(command, nullptr).value();
        adapter = New(std::move(config), lifetime.context(), clock, silentLog()).value();
    }

    SessionHandle run(ExecutionRequest const& request)
    {
        auto handle = adapter->Start(context, request);
        EXPECT_TRUE(handle) << errorText(handle);
        return *std::move(handle);
    }

    std::vector<EventEnvelope> runToEnd(ExecutionRequest const& request)
    {
        auto handle = run(request);
        return readAllEvents(handle.Events);
    }

    std::vector<EventEnvelope> eventsOf(std::vector<CodexStep> steps)
    {
        start({ .turns = { { .steps = std::move(steps) } } });
        return runToEnd(codexRequest());
    }

    std::vector<std::string> methods() const
    {
        std::vector<std::string> all;
        for (auto const& message : tool->messages())
            all.push_back(message.method);
        return all;
    }

    json::Value lastParams(std::string_view method) const { return tool->messages(method).back().params; }

    // The next event of this kind.
    static EventData next(SessionHandle& handle, std::string_view kind)
    {
        while (auto event = handle.Events.next(Context::background().withTimeout(100s))) {
            if (event->Kind == kind)
                return event->Data;
        }
        ADD_FAILURE() << "no event " << kind;
        return {};
    }

    void createFile(Path const& name) const { ASSERT_TRUE(zelvik::createFile(home / name, "", Access::Private)); }

    Context const context = Context::background().withTimeout(200s);
    Cancellation lifetime { Context::background() };
    testing::TemporaryHome home;
    testing::TestClock clock;
    std::optional<FakeCodex> tool;
    Config config { .Instance = codexInstance(), .WorkingDirectory = "/managed" };
    std::shared_ptr<Adapter> adapter;
};

} // namespace zelvik::airuntime::codex
