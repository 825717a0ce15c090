// A bridge as the shell sees it from outside: a port that config.json names.
#pragma once

#include "common/test_service.h"
#include "platform/files.h"

#include <gtest/gtest.h>

namespace zelvik::testing {

class TestBridge : public TestService {
public:
    // Writes config.json into the folder.
    explicit TestBridge(Path const& folder)
        : config_path(folder / "config.json")
    {
        answer("/info", 200, R"({"name":"zelvik-bridge"})");
        write_config();
    }

    void write_config() const { EXPECT_TRUE(replaceFile(config_path, json::encode(config), Access::Private)); }

    Path const config_path;
    json::Object config { { "bridge_port", port() }, { "shutdown_token", "stop-it" }, { "access_token", "signed-in" } };
};

} // namespace zelvik::testing
