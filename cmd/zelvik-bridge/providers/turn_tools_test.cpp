/*
 * Checks which turns get Zelvik's tools and what the server is told about them. The tests ask for
 * a server as a provider would, then read the context file named by its last argument. That file
 * lives only as long as the server object or a copy of its cleanUp, so it has to be read while the
 * server is still held.
 */
#include "providers/turn_tools.h"

#include "api/internal_secret.h"
#include "platform/system.h"
#include "testing/fake_adapter.h"
#include "testing/recorded_log.h"
#include "testing/temporary_home.h"
#include "toolcontext/process_context.h"

#include <gmock/gmock.h>

namespace zelvik::providers {
namespace {

using airuntimeprotocol::ExecutionRequest;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

struct TurnToolsTest : ::testing::Test {
    std::optional<TurnTools::Server> serverFor() { return tools.serverFor(request, "claude", {}).value(); }

    toolcontext::mcpProcessContext contextOf(TurnTools::Server const& server)
    {
        return json::decode<toolcontext::mcpProcessContext>(readFile(server.arguments.back()).value()).value();
    }

    ExecutionRequest request = testing::sampleExecutionRequest();
    testing::TemporaryHome home;
    testing::RecordedLog diagnostics;
    builder::ToolNonces nonces;
    TurnTools tools { nonces, home.path(), diagnostics };
};

TEST_F(TurnToolsTest, StartThisProgramWithAFileThatLastsAsLongAsTheTurn)
{
    request.WorkingDirectory = home / "repository";
    request.LogicalConversationID = "chat:123";
    request.ToolProfileID = "general";
    auto server = serverFor();
    ASSERT_TRUE(server);
    EXPECT_EQ(server->command, executablePath().value());
    Path const file = server->arguments.back();
    EXPECT_THAT(server->arguments, ElementsAre("--mode", "stdio", "--mcp-context", file.string()));
    EXPECT_EQ(file.parent_path(), home.path()) << "never in a repository, where an agent could commit it";

    auto const context = contextOf(*server);
    // The conversation "chat:123" is known to the server by its bare number.
    EXPECT_EQ(context.conversation_id, "123");
    EXPECT_TRUE(nonces.validLocalToolNonce("123", context.tool_nonce));
    EXPECT_EQ(context.internal_secret, api::internalLoopbackSecret());
    // The second server is a temporary, so its file is deleted at the end of this statement, while
    // the first server's file stays.
    EXPECT_EQ(contextOf(*serverFor()).tool_nonce, context.tool_nonce) << "one for each conversation";

    // Drops the lines about both files being written and about the temporary one's release, so
    // that only what cleanUp logs is left.
    diagnostics.take();
    server->cleanUp();
    EXPECT_FALSE(std::filesystem::exists(file));
    // A second call must do nothing: the log below holds a single release.
    server->cleanUp();
    EXPECT_THAT(diagnostics.take(),
        ElementsAre(R"(runtime_mcp_context provider="claude" segment="segment-1" feature="" result="released")"));
}

TEST_F(TurnToolsTest, AreGivenToTurnsOnABuildersResourceOrWithAToolProfile)
{
    struct {
        std::string type, reference, profile;
        std::string expected; // feature, site, design system, video project
    } const cases[] = {
        { "site", " 42 ", "", "site 42 0 0" },
        { "design-system", "7", "", "design 0 7 0" },
        { "video-project", "9", "", "video-project 0 0 9" },
        { "", "", "general", " 0 0 0" },
        { "document", "5", "chat:document", "document 0 0 0" },
        { "site", "home", "", "none" },
        { "document", "5", " none ", "none" },
        { "", "", "", "none" },
    };
    // The request is reused, so each case sets all three fields. A turn without a server gives
    // "none", while one with only a profile gives zeros for the IDs.
    for (auto const& [type, reference, profile, expected] : cases) {
        request.ResourceType = type;
        request.ResourceRef = reference;
        request.ToolProfileID = profile;
        auto const server = serverFor();
        auto const context = server ? contextOf(*server) : toolcontext::mcpProcessContext();
        EXPECT_EQ(server ? fmt::format("{} {} {} {}", context.feature, context.site_id, context.design_system_id,
                      context.video_project_id)
                         : "none",
            expected)
            << type << reference << profile;
    }
    // The last line belongs to the last case. It has a conversation and still gets no tools, so a
    // conversation alone is not enough.
    EXPECT_THAT(diagnostics.take().back(), HasSubstr(R"(conversation_present=true result="skipped")"));

    request.ResourceType = "site";
    request.ResourceRef = "42";
    // These IDs take precedence: the site is 6 although the reference says 42, and the
    // conversation is 5. The image "file-3" becomes the visual reference 3.
    request.ArtifactRequest = { .ConversationID = 5, .SiteID = 6 };
    request.Attachments = { { .ID = "file-3", .Kind = "image" } };
    request.Input = "Match this";
    auto const context = contextOf(*serverFor());
    EXPECT_EQ(context.site_id, "6");
    EXPECT_EQ(context.conversation_id, "5");
    EXPECT_THAT(context.visual_reference_file_ids, ElementsAre(3));
}

} // namespace
} // namespace zelvik::providers
