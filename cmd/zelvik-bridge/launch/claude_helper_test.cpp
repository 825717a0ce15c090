#include "launch/claude_helper.h"

#include "base/crypto.h"
#include "testing/error_text.h"
#include "testing/fake_tools.h"
#include "testing/recorded_log.h"
#include "testing/script.h"

#include <gmock/gmock.h>
#include <zlib.h>

namespace zelvik::launch {
namespace {

using testing::errorText;
using ::testing::HasSubstr;

class ClaudeHelper : public ::testing::Test {
protected:
    ClaudeHelper()
    {
        testing::addProgram(tools.home() / "shell/helper/helper.mjs", "");
        helper = resolveManagedClaudeHelper(launcher.environment());
        tools.add("node", { .script = R"(echo "$ZELVIK_CLAUDE_CLI_PATH|$PWD|$*")" });
    }

    Environment environment() const
    {
        auto entries = tools.environment();
        entries.push_back("ZELVIK_CLAUDE_HELPER_DIR=\\\\?\\" + (tools.home() / "shell/helper").native());
        entries.push_back("ZELVIK_CLAUDE_CLI_CACHE_DIR=" + cache.native());
        return Environment(entries);
    }

    // Ships a compressed program.
    void ship(std::string const& program, std::string const& checksum)
    {
        auto const folder = tools.home() / "shell/claude-cli";
        ASSERT_TRUE(makeFolder(folder, Access::Private));
        auto* const archive = gzopen((folder / "claude.gz").c_str(), "wb");
        gzwrite(archive, program.data(), unsigned(program.size()));
        ASSERT_EQ(gzclose(archive), Z_OK);
        ASSERT_TRUE(replaceFile(folder / "claude.sha256", checksum, Access::Private));
    }

    std::string run(managedExecutable const& claude)
    {
        auto const command = managedClaudeHelperCommandIn(launcher, helper, {}, tools.home().native(), claude);
        return command ? zelvik::run(Context::background(), *command).value().out : command.error().text();
    }

    testing::FakeTools tools;
    Path const cache = tools.home() / "cache";
    testing::RecordedLog log;
    ToolLauncher const launcher { log, environment() };
    Path helper;
    managedExecutable const found { .CLI = "claude", .Path = "/bin/claude", .Mode = { .found = true } };
};

TEST_F(ClaudeHelper, IsFoundInItsFolder)
{
    auto const folder = tools.home() / "shell/helper";
    EXPECT_EQ(helper, folder / "helper.mjs");
    ASSERT_TRUE(removeAll(helper));
    ASSERT_TRUE(makeFolder(helper, Access::Private));
    testing::addProgram(folder / "active/helper.mjs", "");
    testing::addProgram(folder / "dist/helper.js", "");
    EXPECT_EQ(resolveManagedClaudeHelper(launcher.environment()), folder / "dist/helper.js");
    EXPECT_EQ(resolveManagedClaudeHelper(Environment({})), "");
}

TEST_F(ClaudeHelper, RunsOnNodeWithTheInstalledClaudeCode)
{
    auto const home = tools.home().native();
    EXPECT_EQ(run(found), fmt::format("/bin/claude|{}|{}\n", home, helper.native()));

    managedExecutable const inWSL { .CLI = "claude", .Mode = { .found = true, .viaWSL = true } };
    auto const command
        = managedClaudeHelperCommandIn(launcher, helper, { { "A", R"(C:\x)" } }, R"(C:\w)", inWSL).value();
    EXPECT_EQ(command.arguments.back(),
        fmt::format(
            "cd -- '/mnt/c/w' && exec env 'A=/mnt/c/x' 'ZELVIK_CLAUDE_CLI_PATH=claude' node '{}'", helper.native()));

    tools.remove("node");
    EXPECT_EQ(run(found), errNodeNotFound.message());
    EXPECT_EQ(
        errorText(managedClaudeHelperCommandIn(launcher, "", {}, "", found)), "managed Claude helper is unavailable");
}

TEST_F(ClaudeHelper, UnpacksTheShippedClaudeCodeOnce)
{
    std::string const program(3 << 20, 'p');
    auto const checksum = crypto::sha256Hex(program);
    ship(program, checksum + "\n");
    auto const unpacked = cache / checksum / "claude";
    EXPECT_THAT(run(found), ::testing::StartsWith(unpacked.native() + "|"));
    EXPECT_TRUE(readFile(unpacked).value() == program);
    EXPECT_EQ(std::filesystem::status(unpacked).permissions(), std::filesystem::perms::owner_all);

    auto const changed = std::filesystem::last_write_time(unpacked);
    EXPECT_EQ(materializeManagedClaudeCLI(launcher.environment(), helper).value(), unpacked);
    EXPECT_EQ(std::filesystem::last_write_time(unpacked), changed) << "not written again";
    ASSERT_TRUE(replaceFile(unpacked, "damaged", Access::Private));
    EXPECT_EQ(materializeManagedClaudeCLI(launcher.environment(), helper).value(), unpacked);
    EXPECT_TRUE(readFile(unpacked).value() == program);
}

TEST_F(ClaudeHelper, RefusesAnArchiveThatDoesNotMatchItsChecksum)
{
    std::string const other(64, 'a');
    struct {
        std::string checksum, error;
    } const cases[] = {
        { other, "prepare managed Claude CLI: managed Claude CLI checksum mismatch" },
        { other.substr(1), "prepare managed Claude CLI: invalid managed Claude CLI checksum" },
        { other.substr(1) + "g", "prepare managed Claude CLI: invalid managed Claude CLI checksum" },
    };
    for (auto const& [checksum, error] : cases) {
        ship("program", checksum);
        EXPECT_EQ(run(found), error);
    }
    EXPECT_TRUE(std::filesystem::is_empty(cache / other)) << "the temporary file is removed";

    ship(std::string(1 << 20, 'p'), crypto::sha256Hex(std::string(1 << 20, 'p')));
    auto const archive = tools.home() / "shell/claude-cli/claude.gz";
    std::filesystem::resize_file(archive, std::filesystem::file_size(archive) / 2);
    EXPECT_THAT(run(found), HasSubstr("prepare managed Claude CLI: "));
}

} // namespace
} // namespace zelvik::launch
