#include "hub/command_line.h"

#include <gmock/gmock.h>

namespace zelvik {
namespace {

TEST(CommandLine, AcceptsEveryFlagSyntax)
{
    auto const line = std::get<CommandLine>(parseCommandLine({ "--mode", "daemon", "-port=8080", "-v",
        "--runtime= Hosted ", "--config", "-x", "--version=false", "rest", "--nonsense" }));
    EXPECT_EQ(line.mode, "daemon");
    EXPECT_EQ(line.port, 8080);
    EXPECT_TRUE(line.verbose);
    EXPECT_EQ(line.runtime, " Hosted ");
    EXPECT_EQ(line.config, "-x") << "a value may begin with a dash";
    EXPECT_FALSE(line.version);
}

TEST(CommandLine, ABooleanNeverTakesTheNextArgument)
{
    auto const line = std::get<CommandLine>(parseCommandLine({ "-v", "false", "--mode", "daemon" }));
    EXPECT_TRUE(line.verbose);
    EXPECT_EQ(line.mode, "stdio") << "the word false ended the flags";
}

TEST(CommandLine, ExitsWithUsageOnHelpOrAnError)
{
    struct {
        std::vector<std::string> arguments;
        int status;
        char const* prefix;
    } const cases[] = {
        { { "-h" }, 0, "Usage of zelvik-bridge:\n" },
        { { "--mode", "daemon", "--help" }, 0, "Usage of zelvik-bridge:\n" },
        { { "--colour" }, 2, "flag provided but not defined: -colour\nUsage" },
        { { "--port", "eighty" }, 2, "invalid value \"eighty\" for flag -port\nUsage" },
        { { "--port" }, 2, "flag needs an argument: -port\nUsage" },
        { { "---mode" }, 2, "bad flag syntax: ---mode\nUsage" },
        { { "-=x" }, 2, "bad flag syntax: -=x\nUsage" },
        { { "-v=maybe" }, 2, "invalid value \"maybe\" for flag -v\nUsage" },
    };
    for (auto const& [arguments, status, prefix] : cases) {
        auto const result = std::get<CommandLineExit>(parseCommandLine(arguments));
        EXPECT_EQ(result.status, status);
        EXPECT_THAT(result.message, testing::StartsWith(prefix));
        EXPECT_THAT(result.message, testing::HasSubstr("Print version and exit"));
    }
}

} // namespace
} // namespace zelvik
