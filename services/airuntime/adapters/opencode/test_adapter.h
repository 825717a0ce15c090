// The adapter on a fake OpenCode server, for its tests.
#pragma once

#include "base/log.h"
#include "services/airuntime/adapters/opencode/opencode_adapter.h"
#include "testing/error_text.h"
#include "testing/fake_adapter.h"
#include "testing/fake_opencode.h"

#include <algorithm>
#include <gmock/gmock.h>

namespace zelvik::airuntime::opencode {

using namespace airuntimeprotocol;
using namespace std::chrono_literals;
using ::testing::Contains;
using ::testing::ElementsAre;
using testing::errorText;
using testing::FakeOpencode;
using ::testing::HasSubstr;
using ::testing::Not;
using testing::outline;
using testing::readAllEvents;
using Turn = FakeOpencode::Turn;

struct FakeLifecycle : ServerLifecycle {
    Result<ServerInfo> Ensure(Context const&, bool) override
    {
        if (baseURL.empty())
            return fail("secret cause");
        return ServerInfo { baseURL, "1.17.19" };
    }
    bool CloseIfIdle() override { return true; }
    void Close() override { }
    std::string baseURL;
};

struct OpencodeAdapterTest : ::testing::Test {
    OpencodeAdapterTest()
    {
        lifecycle->baseURL = server.url() + "/";
        request.WorkingDirectory = "/home/me/repo";
    }
    ~OpencodeAdapterTest() override { owner.cancel(); }

    std::shared_ptr<Adapter> make() { return New(config, tasks, systemClock()).value(); }

    // Waits for the next event of a kind.
    static EventData next(SessionHandle& handle, std::string_view kind)
    {
        auto const limit = Context::background().withTimeout(100s);
        while (auto event = handle.Events.next(limit)) {
            if (event->Kind == kind)
                return event->Data;
        }
        ADD_FAILURE() << "the turn ended without " << kind;
        return {};
    }

    int callsTo(std::string_view part) const
    {
        return int(std::ranges::count_if(server.calls(), [&](auto const& call) { return call.contains(part); }));
    }

    Context const context = Context::background();
    FakeOpencode server;
    std::shared_ptr<FakeLifecycle> const lifecycle = std::make_shared<FakeLifecycle>();
    Config config { "opencode-desktop", "OpenCode", "desktop:local", "desktop", "/workspace", lifecycle, {}, {} };
    ExecutionRequest request = testing::sampleExecutionRequest();
    Cancellation owner { context };
    Tasks tasks { owner.context(), silentLog() };
};

} // namespace zelvik::airuntime::opencode
