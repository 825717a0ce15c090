// The chat on coding tools that are shell scripts, with a wiki and a cloud.
#pragma once

#include "agentchat/agentchat.h"
#include "base/text.h"
#include "chat/test_chat.h"
#include "lib/sealedbox/test_seal.h"
#include "testing/fake_tools.h"

#include <future>

namespace zelvik::testing {

// Adds an AgentChat to the routes of TestChat and runs it on the tools given to script(). A test
// can then ask a question and compare the events, the saved answers and the files left in the chat
// folder.
class TestAgentChat : public TestChat {
protected:
    TestAgentChat()
    {
        // The chat folder is chat-cli below this directory, which is where filesInChatFolder()
        // looks.
        configure([&](Config& settings) { settings.local_data_dir = home / "data"; });
        agentChat.registerRoutes(routes);
    }
    // Stops the chat while everything it refers to still exists, since members are destroyed only
    // after this body.
    ~TestAgentChat() override { agentChat.stop(); }

    static json::Array userSays(std::string_view text)
    {
        return { json::Object { { "role", "user" }, { "content", text } } };
    }

    // A question of the cloud conversation 7 to Claude Code. Further members replace these.
    static http::Request question(json::Object more = {})
    {
        // Inserting leaves keys that are already present alone, so the caller's members win over
        // these defaults. The blanks around 7 make the default question depend on the ID being
        // trimmed.
        more.insert({ { "ConversationID", " 7 " }, { "Messages", userSays("Where is the kettle?") } });
        return { "POST", "/code-agent/chat", json::encode(json::Value(more)) };
    }

    // Without the status that every answer begins with.
    std::vector<std::string> ask(json::Object more = {})
    {
        auto events = eventsOf(send(question(std::move(more))));
        // Only the first event is looked at, so a status that comes later or is worded otherwise
        // stays visible to the test.
        if (!events.empty() && events[0].starts_with("status {\"message\":\"Starting "))
            events.erase(events.begin());
        return events;
    }

    std::future<std::vector<std::string>> askInBackground(json::Object more = {})
    {
        // The lambda copies the members because this call can return before the other thread reads
        // them. The future's destructor waits for the answer, so a discarded result would make the
        // call block.
        return std::async(std::launch::async, [this, more] { return ask(more); });
    }

    static bool eventually(std::function<bool()> const& condition)
    {
        auto const limit = Context::background().withTimeout(std::chrono::seconds(60));
        // Checks every 2 milliseconds for up to 60 seconds. The condition is tested once more
        // after the loop, so that success during the last sleep still counts.
        while (!condition() && limit.sleep(std::chrono::milliseconds(2))) { }
        return condition();
    }
    bool waitForText(std::string_view text)
    {
        // The text has to be equal as a whole while the answer is still running; a finished answer
        // does not count.
        return eventually([&] { return live() && !live()->isDone() && live()->contentString() == text; });
    }
    std::shared_ptr<generation::activeGen> live() { return generations.registry.get("7"); }

    // The answers that the cloud has got.
    std::vector<std::string> saved()
    {
        std::vector<std::string> messages;
        cloud.service.change([&](Workspace& workspace) {
            // An entry reads conversation, model and text with blanks between them, such as "7
            // opus By the sink".
            for (auto const& message : workspace.messages)
                messages.push_back(fmt::format("{} {} {}", message.conversationId, message.Model, message.Content));
        });
        return messages;
    }

    // Tools that answer with this shell code. Codex finds its "$answer" file set and has reported a thread.
    void script(std::string const& claude, std::string const& codex = "cat >$answer")
    {
        fakeTools.add("claude", { .script = claude });
        // The loop remembers the previous argument, so $answer becomes the one after
        // --output-last-message: with "exec --output-last-message /tmp/a -" it is /tmp/a. The
        // caller's code runs after this and the thread event. The default copies standard input to
        // the file, so the answer is what the tool was sent there.
        fakeTools.add("codex", { .script = R"(for argument; do
    [ "$previous" != --output-last-message ] || answer=$argument
    previous=$argument
done
echo '{"type":"thread.started","thread_id":"01990000-0000-7000-8000-000000000001"}'
)" + codex });
    }

    std::vector<std::string> filesInChatFolder() const
    {
        std::vector<std::string> names;
        // The order of a directory's entries is unspecified, so compare several names without
        // regard to it. A missing folder throws.
        for (auto const& file : std::filesystem::directory_iterator(home / "data/chat-cli"))
            names.push_back(file.path().filename());
        return names;
    }

    // Members are built from top to bottom. The launcher needs the fake tools, the dependencies
    // refer to the members above them, and the chat takes the dependencies, so keep this order.
    FakeTools fakeTools;
    launch::ToolLauncher launcher { log, launch::Environment(fakeTools.environment()) };
    agentcli::ToolSessions sessions;
    builder::ToolNonces nonces;
    skills::skillCache skillCache;
    RecordedLog diagnostics;
    TestClock turnClock;
    Keypair const sealKey = Keypair::Generate().value();
    agentchat::Dependencies const dependencies {
        .config = config,
        .sealKey = &sealKey,
        .launcher = launcher,
        .sessions = sessions,
        .nonces = nonces,
        .generation = generations,
        .grounding = chat.grounding(),
        .skills = skillCache,
        .log = log,
        .diagnostics = diagnostics,
        .clock = turnClock,
    };
    agentchat::AgentChat agentChat { dependencies };
};

} // namespace zelvik::testing
