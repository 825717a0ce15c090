#include "core/device_state.h"

#include "testing/temporary_home.h"

#include <barrier>
#include <gmock/gmock.h>
#include <thread>

namespace zelvik {
namespace {

using ::testing::MatchesRegex;
using testing::TemporaryHome;

std::string content(Path const& path)
{
    return readFile(path).value_or("(no file)");
}

TEST(DeviceState, ANewDesktopGetsAnInstallId)
{
    TemporaryHome const home;
    auto const device = LoadDeviceState(home / "data");
    ASSERT_TRUE(device) << device.error().text();
    EXPECT_THAT(
        (*device)->InstallID(), MatchesRegex("[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}"));
    EXPECT_EQ(content(home / "data/device.json"),
        "{\n  \"install_id\": \"" + (*device)->InstallID() + "\",\n  \"dev_environment\": {}\n}");
}

TEST(DeviceState, AMissingInstallIdIsAddedToAnExistingFile)
{
    TemporaryHome const home;
    ASSERT_TRUE(createFile(home / "device.json",
        R"({"preferred_backend_provider": "p", "dev_environment": {"target": "host"}, "other": 1})", Access::Private));
    std::string ids[6];
    {
        std::barrier start(std::ssize(ids));
        std::vector<std::jthread> threads;
        for (auto& id : ids)
            threads.emplace_back([&] {
                start.arrive_and_wait();
                if (auto const device = LoadDeviceState(home.path()))
                    id = (*device)->InstallID();
            });
    }
    EXPECT_EQ(ids[0].size(), 36u);
    for (auto const& id : ids)
        EXPECT_EQ(id, ids[0]) << "concurrent starts get the same id";
    EXPECT_EQ(content(home / "device.json"), "{\n  \"install_id\": \"" + ids[0] + R"(",
  "preferred_backend_provider": "p",
  "dev_environment": {
    "target": "host"
  }
})");
}

TEST(DeviceState, PreferencesAreSavedImmediately)
{
    TemporaryHome const home;
    auto const device = LoadDeviceState(home.path()).value();
    auto const saved = [&] { return LoadDeviceState(home.path()).value()->snapshot(); };

    ASSERT_TRUE(device->SetPreferredBackend(" p", "m"));
    EXPECT_EQ(saved().PreferredBackendProvider, " p");
    EXPECT_EQ(saved().PreferredBackendModel, "m");
    ASSERT_TRUE(device->SetPreferredBackend("", "m"));
    EXPECT_EQ(saved().PreferredBackendModel, "") << "no model without a provider";

    DevEnvironment const wsl { .Target = "wsl", .Distro = "Debian", .CodexPath = "/opt/<codex>" };
    ASSERT_TRUE(device->SetDevEnvironment(wsl));
    EXPECT_EQ(saved().DevEnv, wsl);
    EXPECT_NE(content(home / "device.json").find(R"("codex_path": "/opt/\u003ccodex\u003e")"), std::string::npos);
    ASSERT_TRUE(device->SetDevEnvironment({ .Target = "WSL", .Distro = "Debian" }));
    EXPECT_EQ(saved().DevEnv, DevEnvironment()) << "an unknown target clears all";
}

TEST(DeviceState, AnInvalidFileIsAnErrorAndIsKept)
{
    TemporaryHome const home;
    ASSERT_TRUE(createFile(home / "device.json", "{", Access::Private));
    EXPECT_TRUE(LoadDeviceState(home.path()).error().text().starts_with("parse device state: "));
    EXPECT_EQ(content(home / "device.json"), "{");
}

} // namespace
} // namespace zelvik
