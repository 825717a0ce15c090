// Chats in which the real Claude Code or Codex is the model.

#include "base/text.h"
#include "generation/frames.h"
#include "tool_fixture.h"

namespace zelvik {
namespace {

using ::testing::HasSubstr;

class ChatOnATool : public testing::RealTools, public ::testing::WithParamInterface<std::string> {
protected:
    // Adds the user's message to the conversation and returns the answer.
    std::string ask(std::string const& input)
    {
        messages_.push_back(json::Object { { "Role", "user" }, { "Content", input } });
        json::Object const request { { "Cli", GetParam() }, { "ConversationID", "5" }, { "Messages", messages_ },
            { "DisableGrounding", true } };
        auto const reply = send("POST", "/code-agent/chat", json::encode(request)).value();
        EXPECT_TRUE(reply.body.ends_with(generation::doneFrame)) << reply.body;
        std::string answer;
        for (auto const frame : text::split(reply.body, '\n'))
            answer += generation::parseDeltaContent(frame);
        messages_.push_back(json::Object { { "Role", "assistant" }, { "Content", answer } });
        return answer;
    }

private:
    json::Array messages_;
};

auto const nameOf = [](auto const& info) { return info.param; };
INSTANTIATE_TEST_SUITE_P(, ChatOnATool, ::testing::Values("claude", "codex"), nameOf);

TEST_P(ChatOnATool, SearchesTheWikiAndContinuesItsSession)
{
    keepOnly({ GetParam() });
    startDaemon();
    model.script({ testing::callMcpTool("zelvik_search", { { "query", "tomatoes" } }), testing::say("See the rota."),
        testing::say("On Mondays.") });
    EXPECT_THAT(ask("Who waters the tomatoes?"), HasSubstr("See the rota."));
    EXPECT_THAT(ask("When?"), HasSubstr("On Mondays."));
    ASSERT_EQ(model.requests().size(), 3u);
    EXPECT_THAT(model.requests()[1].toolResult, HasSubstr("Watering rota"));
    // Only the tool's own session has the result of the search.
    EXPECT_THAT(json::encode(model.requests()[2].body), HasSubstr("Watering rota"));
}

} // namespace
} // namespace zelvik
