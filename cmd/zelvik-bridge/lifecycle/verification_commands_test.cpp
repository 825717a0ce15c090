#include "lifecycle/verification_commands.h"

#include "testing/temporary_home.h"

#include <gtest/gtest.h>

namespace zelvik::lifecycle {
namespace {

TEST(VerificationCommands, FollowTheProjectsFiles)
{
    using Files = std::vector<std::pair<char const*, char const*>>;
    constexpr auto both = R"({"scripts":{"test":"vitest","test:go":"go test","build":"vite build"}})";
    constexpr auto goOnly = R"({"scripts":{"test:go":"go test","build:go":"go build"}})";
    struct {
        Files files;
        char const *test, *build;
    } const cases[] = {
        { { { "package.json", both } }, "npm test", "npm run build" },
        { { { "package.json", goOnly } }, "npm run test:go", "npm run build:go" },
        { { { "package.json", goOnly }, { "yarn.lock", "" } }, "yarn test:go", "yarn build:go" },
        { { { "package.json", both }, { "yarn.lock", "" }, { "pnpm-lock.yaml", "" } }, "pnpm test", "pnpm build" },
        { { { "package.json", R"({"scripts":{"test":"vitest"}})" }, { "go.mod", "" } }, "npm test", "" },
        { { { "package.json", R"({"scripts":{"lint":"eslint"}})" }, { "go.mod", "" } }, "go test -p 1 ./...",
            "go build -p 2 ./..." },
        { { { "package.json", "{" }, { "Cargo.toml", "" } }, "cargo test", "cargo build" },
        { { { "Makefile", "all: build\n\nbuild: main.c\n\tcc main.c\n\ttest: no\ntests:\n" } }, "", "make build" },
        { { { "Makefile", "test:\nbuild:" } }, "make test", "make build" },
        { { { "Makefile", "all:\n" }, { "setup.py", "" } }, "pytest", "" },
        { { { "src/go.mod", "" }, { "README", "" } }, "", "" },
    };
    for (auto const& [files, test, build] : cases) {
        testing::TemporaryHome const home;
        for (auto const& [name, content] : files) {
            ASSERT_TRUE(makeFolder((home / name).parent_path(), Access::Ordinary));
            ASSERT_TRUE(createFile(home / name, content, Access::Ordinary));
        }
        auto const detected = detectBuildTestCommands(home.path());
        EXPECT_EQ(detected.TestCmd, test) << files[0].second;
        EXPECT_EQ(detected.BuildCmd, build) << files[0].second;
    }
}

TEST(VerificationCommands, TheRequestsOwnCommandsWin)
{
    runs::codeAgentRun run({}, {}, [] {});
    runs::codeAgentBuildRequest request { .BuildCmd = " make all " };
    pinVerificationCommands(run, request, { .TestCmd = "make test", .BuildCmd = "make build" });
    EXPECT_EQ(request.BuildCmd, "make all");
    EXPECT_EQ(request.TestCmd, "make test");
    EXPECT_EQ(run.record().BuildCmd, "make all");
    EXPECT_EQ(run.record().TestCmd, "make test");
}

} // namespace
} // namespace zelvik::lifecycle
