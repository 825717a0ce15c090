#include "services/airuntime/adapters/codex/answer_text.h"

#include <gtest/gtest.h>

namespace zelvik::airuntime::codex {
namespace {

TEST(AnswerText, SeparatesMessagesByABlankLine)
{
    struct Case {
        char const* first;
        char const* second;
        char const* shown; // of the second message's first piece
    };
    for (auto const& [first, second, shown] : {
             Case { "One.", "Two", "\n\nTwo" },
             Case { "One.\n", "Two", "\nTwo" },
             Case { "One.\n", "\nTwo", "\nTwo" },
             Case { "One.", "\n\n\nTwo", "\n\n\nTwo" },
         }) {
        AnswerText answer;
        EXPECT_EQ(answer.add("a", first), first);
        EXPECT_EQ(answer.add("b", second), shown);
        EXPECT_EQ(answer.add("b", "!"), "!");
        EXPECT_EQ(answer.text(),
            std::string("One.") + (std::string(shown).starts_with("\n\n\n") ? "\n\n\n" : "\n\n") + "Two!");
    }
}

TEST(AnswerText, AFinalTextReplacesOnlyItsOwnMessage)
{
    AnswerText answer;
    answer.add("a", "Firs");
    answer.add("b", "Secon");
    answer.complete("a", "First");
    answer.complete("b", "Second");
    answer.complete("b", "");
    answer.complete("c", "Never streamed");
    EXPECT_EQ(answer.add("c", ""), "");
    EXPECT_EQ(answer.text(), "First\n\nSecond\n\nNever streamed");
}

} // namespace
} // namespace zelvik::airuntime::codex
