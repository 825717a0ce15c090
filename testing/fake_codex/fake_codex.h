// A fake codex program for a test, to be found on PATH. It behaves like version 0.144.4.
//
//     FakeCodex const codex(home / "bin", { .turns = { { .steps = { { .text = "Hi" }, { .hang = true } } } } });
//     … start a turn with PATH=home/bin …
//     EXPECT_TRUE(codex.waitForMessage("turn/interrupt"));
#pragma once

#include "platform/files.h"
#include "testing/fake_codex/script.h"

namespace zelvik::testing {

class FakeCodex {
public:
    // Creates the folder and puts the program "codex" into it.
    explicit FakeCodex(Path folder, CodexScript const& = {});

    Path program() const { return folder_ / "codex"; }

    // What the program was sent, in order; responses have an empty method.
    struct Message {
        json::Value id;
        std::string method;
        json::Value params;
        json::Value result;
        json::Value error;

        static constexpr auto fields = json::fields(json::field("id", &Message::id),
            json::field("method", &Message::method), json::field("params", &Message::params),
            json::field("result", &Message::result), json::field("error", &Message::error));
    };
    std::vector<Message> messages() const;
    std::vector<Message> messages(std::string_view method) const;

    // Returns false if there is none within 100 s.
    bool waitForMessage(std::string_view method) const;

private:
    Path const folder_;
};

} // namespace zelvik::testing
