// AI turns on the real tools through the daemon.

#include "tool_fixture.h"

namespace zelvik {
namespace {

using namespace std::chrono_literals;
using airuntimeprotocol::EventEnvelope;
namespace EventKind = airuntimeprotocol::EventKind;
using ::testing::AnyOf;
using ::testing::Contains;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

class ToolProvider : public testing::RealTools, public ::testing::WithParamInterface<char const*> {
protected:
    void SetUp() override
    {
        startDaemon();
        // On a busy computer a tool may need more time to start than the daemon gives it in one request.
        auto const context = Context::background().withTimeout(120s);
        while (describe().find("health")->textAt("state") != "ready" && context.sleep(100ms)) { }
    }

    json::Value describe() const
    {
        auto const listed = json::decode(send("GET", "/ai-runtime/provider-instance/").value().body).value();
        for (auto const& provider : *listed.array()) {
            if (provider.textAt("id") == GetParam())
                return provider;
        }
        return {};
    }

    void beginSession()
    {
        admit(GetParam(), { { "PermissionPosture", "auto-accept-edits" }, { "ToolProfile", "chat:general" } });
    }

    // Runs the conversation's next turn. `onEvent` gets each event when it arrives.
    Events ask(std::string const& input, std::function<void(EventEnvelope const&)> const& onEvent = {})
    {
        json::Object request { { "RequestID", fmt::format("turn-{}", turns_) }, { "Input", input },
            { "Resume", turns_ > 0 } };
        ++turns_;
        return turn(std::move(request), [&](Events const& seen) {
            if (onEvent)
                onEvent(seen.back());
            return true;
        });
    }

    // Runs a turn whose command needs an approval, and gives this answer. Returns the approvals that were asked for.
    std::vector<airuntimeprotocol::ApprovalEvent> runCommandTurn(std::string const& command, std::string_view decision)
    {
        model.script({ testing::runCommandOutsideSandbox(command), testing::say("Understood.") });
        std::vector<airuntimeprotocol::ApprovalEvent> approvals;
        ask("Try it", [&](EventEnvelope const& event) {
            if (event.Kind != EventKind::approvalRequested)
                return;
            approvals.push_back(event.Data.Approval.value());
            auto const path = sessionPath("approval/" + text::percentEncode(approvals.back().RequestID));
            auto const answer = json::encode(json::Object { { "Decision", decision } });
            EXPECT_EQ(send("POST", path, answer).value().status, 200);
        });
        return approvals;
    }

private:
    int turns_ = 0;
};

auto const nameOf = [](auto const& info) { return std::string(info.param, std::string_view(info.param).find('-')); };
INSTANTIATE_TEST_SUITE_P(
    , ToolProvider, ::testing::Values("claude-desktop", "codex-desktop", "opencode-desktop"), nameOf);

TEST_P(ToolProvider, IsReadyAndListsItsModels)
{
    auto const provider = describe();
    ASSERT_TRUE(provider.find("health"));
    EXPECT_EQ(provider.find("health")->textAt("state"), "ready") << json::encode(provider);
    ASSERT_TRUE(provider.find("models")) << json::encode(provider);
    EXPECT_THAT(*provider.find("models")->array(), Not(IsEmpty()));
}

TEST_P(ToolProvider, RemembersTheConversation)
{
    beginSession();
    model.script({ testing::say("It needs descaling."), testing::say("With vinegar.") });
    EXPECT_THAT(testing::outline(ask("Why is the kettle slow?")), Contains("message.completed It needs descaling."));
    EXPECT_THAT(testing::outline(ask("How?")), Contains("message.completed With vinegar."));
    ASSERT_EQ(model.requests().size(), 2u);
    EXPECT_THAT(json::encode(model.requests()[1].body), HasSubstr("It needs descaling."));
}

TEST_P(ToolProvider, SearchesTheWiki)
{
    beginSession();
    model.script({ testing::callMcpTool("zelvik_search", { { "query", "tomatoes" } }), testing::say("See the rota.") });
    EXPECT_THAT(testing::outline(ask("Who waters the tomatoes?")), Contains("message.completed See the rota."));
    ASSERT_EQ(model.requests().size(), 2u);
    EXPECT_THAT(model.requests()[1].toolResult, HasSubstr("Watering rota"));
}

TEST_P(ToolProvider, RunsACommandOnlyWhenItIsAllowed)
{
    Path const workspace = data / "ai-runtime/providers/workspace";
    beginSession();
    auto const denied = runCommandTurn("touch denied", "deny");
    ASSERT_EQ(denied.size(), 1u);
    EXPECT_THAT(denied[0].Command, HasSubstr("touch"));
    EXPECT_FALSE(exists(workspace / "denied"));

    EXPECT_EQ(runCommandTurn("touch allowed", "allow").size(), 1u);
    EXPECT_TRUE(exists(workspace / "allowed"));
}

TEST_P(ToolProvider, CanBeInterrupted)
{
    beginSession();
    model.script({ testing::sayEndlessly("word "), testing::say("Hello again.") });
    bool interrupted = false;
    auto const events = ask("Talk", [&](EventEnvelope const& event) {
        if (event.Kind != EventKind::messageDelta || std::exchange(interrupted, true))
            return;
        auto const segment = json::encode(json::Object { { "SegmentID", session.SegmentID } });
        EXPECT_EQ(send("POST", sessionPath("interrupt"), segment).value().status, 200);
    });
    EXPECT_THAT(testing::outline(events), Contains(AnyOf("status.changed cancelled", "status.changed interrupted")));
    EXPECT_THAT(testing::outline(ask("Go on")), Contains("message.completed Hello again."));
}

} // namespace
} // namespace zelvik
