// A bridge in a temporary folder, for the hub's tests.
#pragma once

#include "hub/bridge.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>

namespace zelvik::testing {

class TestBridge : public ::testing::Test {
protected:
    Foundation foundation(std::string profile)
    {
        auto cache = OpenDB(home / "cache.db").value();
        auto ledger = runtime::newLocalAIRuntimeStore(*cache, std::string(32, 'k')).value();
        return {
            .runtime = std::move(profile),
            .log = log,
            .environment = launch::Environment({}),
            .config = std::make_unique<ConfigStore>(home / "config.json", Config { .local_data_dir = home.path() }),
            .diagnostics = newBridgeDiagnosticLog(home.path(), "daemon").value(),
            .device = LoadDeviceState(home.path()).value(),
            .cache = std::move(cache),
            .ledger = std::move(ledger),
        };
    }

    TemporaryHome const home;
    ConsoleLog log;
    Bridge bridge { foundation("desktop") };
};

} // namespace zelvik::testing
