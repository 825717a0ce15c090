// A fake bridge: an HTTP server and a config.json that names its port.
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
        on_request("/info", 200, R"({"name":"zelvik-bridge"})");
        write_config();
    }

    void write_config() const { EXPECT_TRUE(replaceFile(config_path, json::encode(config), Access::Private)); }

    Path const config_path;
    json::Object config { { "bridge_port", port() }, { "shutdown_token", "stop-it" }, { "access_token", "signed-in" } };
};

} // namespace zelvik::testing
