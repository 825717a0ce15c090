#include "lib/bridge/bridge_config.h"

#include "testing/environment_variable.h"
#include "testing/temporary_home.h"

#include <cstdlib>
#include <gmock/gmock.h>

namespace zelvik {
namespace {

using ::testing::MatchesRegex;
using ::testing::StartsWith;

TEST(BridgeConfig, PathMatchesTheBridges)
{
    testing::EnvironmentVariable const home("HOME", "/home/ada");
    testing::EnvironmentVariable const profile("USERPROFILE", "/profile");
    testing::EnvironmentVariable const app_data("APPDATA", "");
    EXPECT_EQ(bridge_config_path().value(), "/home/ada/AppData/Roaming/Zelvik/config.json");

    testing::EnvironmentVariable const no_home("HOME", "");
    EXPECT_EQ(bridge_config_path().value(), "/profile/AppData/Roaming/Zelvik/config.json");

    testing::EnvironmentVariable const roaming("APPDATA", "/roaming");
    EXPECT_EQ(bridge_config_path().value(), "/roaming/Zelvik/config.json");

    testing::EnvironmentVariable const no_profile("USERPROFILE", "");
    EXPECT_EQ(bridge_config_path().error().text(), "could not resolve home dir");
    EXPECT_EQ(read_bridge_config().error().text(), "could not resolve home dir");
}

TEST(BridgeConfig, ReportsReadAndParseErrors)
{
    testing::TemporaryHome const home;
    Path const file = home / "config.json";
    EXPECT_EQ(read_bridge_config(file).error().text(), "read " + file.native() + ": No such file or directory");
    ASSERT_TRUE(createFile(file, "{\"bridge_port\": 80", Access::Private)); // half written
    EXPECT_THAT(read_bridge_config(file).error().text(), StartsWith("parse: "));
    ASSERT_TRUE(replaceFile(file, "{\"a\": \"\xFF\"}", Access::Private));
    EXPECT_THAT(read_bridge_config(file).error().text(), "read " + file.native() + ": invalid UTF-8");
}

TEST(BridgeConfig, IgnoresInvalidPorts)
{
    auto const port = [](std::string_view value) {
        return configured_bridge_port(json::decode(fmt::format(R"({{"bridge_port":{}}})", value)).value());
    };
    EXPECT_EQ(port("1"), 1);
    EXPECT_EQ(port("65535"), 65535);
    for (auto const invalid : { "0", "65536", "65616", "-80", "80.0", "\"80\"", "null" })
        EXPECT_EQ(port(invalid), std::nullopt) << invalid;
    EXPECT_EQ(configured_bridge_port(json::Object()), std::nullopt);
    EXPECT_EQ(configured_bridge_port("text"), std::nullopt);
}

TEST(MsixInstall, IsDetectedByThePackageVariable)
{
    EXPECT_FALSE(is_msix_install());
    {
        testing::EnvironmentVariable const package("APPX_PACKAGE_FULL_NAME", ""); // an empty value counts as set
        EXPECT_TRUE(is_msix_install());
    }
    unsetenv("APPX_PACKAGE_FULL_NAME");
}

} // namespace
} // namespace zelvik
