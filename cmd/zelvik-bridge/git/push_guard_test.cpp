#include "git/push_guard.h"

#include "platform/child_process.h"
#include "testing/temporary_home.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

namespace zelvik::git {
namespace {

using ::testing::HasSubstr;

TEST(PushGuard, RefusesEveryPushButFetches)
{
    testing::TemporaryHome const home;
    auto const shell = [&](std::string script, std::string_view inheritedCount = {}) {
        Command command { .program = "/bin/sh",
            .arguments = { "-ec", std::move(script) },
            .environment = { "PATH=/usr/bin:/bin", "HOME=" + home.path().native(), "GIT_CONFIG_KEY_0=user.name",
                "GIT_CONFIG_VALUE_0=Ada" },
            .folder = home.path(),
            .inheritEnvironment = false };
        for (auto const& [name, value] : refusePushes(inheritedCount))
            command.environment.push_back(fmt::format("{}={}", name, value));
        return run(Context::background().withTimeout(std::chrono::seconds(30)), std::move(command)).value();
    };
    auto const prepared = shell(R"(git init -q --bare remote; git init -q work; cd work; git remote add origin ../remote
        git -c user.name=A -c user.email=a@example.com commit -q --allow-empty -m New; git fetch -q origin)");
    ASSERT_TRUE(prepared.exit.succeeded()) << prepared.err;

    for (auto const* push : { "git push origin HEAD:main", "git push ../remote HEAD:main",
             "git push https://example.org/a HEAD:main", "git push git@example.org:a HEAD:main" }) {
        auto const output = shell(fmt::format("cd work; {}", push));
        EXPECT_FALSE(output.exit.succeeded()) << push;
        EXPECT_THAT(output.err, HasSubstr("pushing-is-refused")) << push;
    }
    EXPECT_FALSE(
        shell("cd work; git config remote.origin.pushurl ../remote; git push origin HEAD:main").exit.succeeded());
    EXPECT_EQ(shell("git -C remote for-each-ref").out, "");
    EXPECT_EQ(shell("git config user.name", "1").out, "Ada\n"); // which the environment had set
}

} // namespace
} // namespace zelvik::git
