/*
 * Tests the whole path of a proposal through a real server, and then the route alone with recorded
 * replies. The fixture registers a generation for conversation 12 and subscribes to it, so the
 * frames taken from the subscription are what a page would receive.
 */
#include "agentchat/edit_proposals.h"

#include "api/internal_secret.h"
#include "base/log.h"
#include "generation/test_frames.h"
#include "net/http_server.h"
#include "testing/environment_variable.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>
#include <thread>

namespace zelvik::agentchat {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

struct EditProposals : ::testing::Test {
    EditProposals() { route.registerRoutes(routes); }

    generation::genRegistry generations;
    // Members are built in the order of declaration: the subscription needs the registry above it,
    // and the constructor's body registers the route once both the route and the table exist.
    generation::Subscription const live = generations.registerGeneration("12", "", {})->subscribe();
    EditProposalRoute route { generations };
    api::RouteTable routes;
};

// Each test runs in its own process, so it may change the environment.
TEST_F(EditProposals, ReachTheConversationOfTheToolsProcess)
{
    testing::EnvironmentVariable const conversation("ZELVIK_CONVERSATION_ID", "");
    testing::TemporaryHome const home;
    ConfigStore config(home / "config.json", {});
    // Port 0 lets the system choose a free port, which is known only after this call. That is why
    // the configuration gets its port further down.
    auto const server = http::Server::listen(
        0, [&](auto& request, auto& reply) { routes.serve(request, reply); }, silentLog())
                            .value();
    std::jthread const serving([&] { EXPECT_TRUE(server->serve()); });
    ASSERT_TRUE(config.change([&](Config& changed) { changed.bridge_port = server->port(); }));

    auto const surface = [&](std::string const& tool, char const* meta) {
        maybeSurfaceEditProposal(config, tool, json::Object { { "_meta", *json::decode(meta) } });
        return testing::takeFrames(live);
    };
    // In this raw string \n is a JSON escape and not a line break, so the frame's data still fits
    // on one line.
    char const* const proposal = R"({"contentMarkdown":"<b> \"x\"\n","editProposal":true})";
    EXPECT_THAT(surface("propose_edit", proposal), IsEmpty()) << "this process serves no conversation";
    // The blanks around the ID are trimmed, so this names the fixture's conversation.
    ASSERT_TRUE(setEnvironment("ZELVIK_CONVERSATION_ID", " 12 "));
    EXPECT_THAT(surface("zelvik_search", proposal), IsEmpty());
    EXPECT_THAT(surface("propose_edit", R"({"editProposal":"true"})"), IsEmpty());
    EXPECT_THAT(surface("propose_edit", "null"), IsEmpty());
    EXPECT_THAT(surface("propose_edit", proposal),
        ElementsAre("event: edit_proposal\ndata: " + json::encode(*json::decode(proposal)) + "\n\n"));
    // Lets serve() return, so that the thread's destructor can join it.
    server->shutdown({});
}

TEST_F(EditProposals, TheRoutePassesTheTextOnUnchanged)
{
    // The guard comes before the body: without the secret even a readable body gives 403.
    // Conversation 13 has no generation, an empty ID names none, and a body without a proposal has
    // nothing to record, so these three give 204.
    struct {
        std::string secret;
        char const* body;
        int status;
    } const cases[] = {
        { "", "{}", 403 },
        { api::internalLoopbackSecret(), "{", 400 },
        { api::internalLoopbackSecret(), R"({"ConversationID":"13","Proposal":{}})", 204 },
        { api::internalLoopbackSecret(), R"({"ConversationID":"","Proposal":{}})", 204 },
        { api::internalLoopbackSecret(), R"({"ConversationID":"12"})", 204 },
        { api::internalLoopbackSecret(), R"({"ConversationID":" 12 ","Proposal":{"b":1.0, "a":"<\u003c\/"}})", 200 },
        { api::internalLoopbackSecret(), "{\"ConversationID\":\"12\",\"Proposal\":{\n\"a\":1}}", 200 },
    };
    for (auto const& [secret, body, status] : cases) {
        http::Request request("POST", "/internal/edit-proposal", body);
        request.headers.set(api::internalSecretHeader, secret);
        http::RecordedReply reply;
        routes.serve(request, reply);
        EXPECT_EQ(reply.status(), status) << body;
    }
    // Only the two cases with status 200 leave a frame. The number 1.0 and the escapes keep their
    // spelling, while the line break after the brace has become a space.
    EXPECT_THAT(testing::takeFrames(live),
        ElementsAre("event: edit_proposal\ndata: {\"b\":1.0, \"a\":\"<\\u003c\\/\"}\n\n",
            "event: edit_proposal\ndata: { \"a\":1}\n\n"));
}

} // namespace
} // namespace zelvik::agentchat
