// A program "cursor-agent" for a test's PATH (cursor_agent/script.h), and what it received.
//
//     FakeCursorAgent const agent(home / "bin", { .turns = { { { { .text = "Hi" } } } } });
//     …
//     EXPECT_EQ(agent.received("session/prompt").size(), 1u);
#pragma once

#include "platform/files.h"
#include "testing/cursor_agent/script.h"

namespace zelvik::testing {

class FakeCursorAgent {
public:
    explicit FakeCursorAgent(Path const& folder, CursorAgentScript const& = {});

    Path const& program() const { return program_; }

    // Everything that the agent's processes received, in order: requests, notifications and responses.
    std::vector<json::Value> received() const;

    // The params of the messages with this method.
    std::vector<json::Value> received(std::string_view method) const;

    // Waits until there are so many of them. Returns false if that takes more than 60 s.
    bool waitFor(std::string_view method, std::size_t count = 1) const;

private:
    Path program_;
    Path script_;
};

} // namespace zelvik::testing
