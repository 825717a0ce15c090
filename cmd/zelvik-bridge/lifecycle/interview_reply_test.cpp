#include "lifecycle/interview_reply.h"

#include "lib/lifecycleprompt/interview_input.h"

#include <gtest/gtest.h>

namespace zelvik::lifecycle {
namespace {

TEST(InterviewReply, ProseIsTheNextQuestionOrThePlan)
{
    constexpr auto plan = R"(Here: {"Done":true,"spec":"Add {x}","criteria":["a"],"other":1} OK?)";
    struct {
        char const* text;
        bool forceDone;
        char const* expected;
    } const cases[] = {
        { plan, false,
            R"({"done":true,"question":"","options":[],"spec":"Add {x}","criteria":["a"],"testCmd":"","buildCmd":""})" },
        { R"({"question":"Which port?"})", true,
            R"({"done":true,"question":"Which port?","options":[],"spec":"","criteria":[],"testCmd":"","buildCmd":""})" },
        { " Which port? ", false,
            R"({"done":false,"question":"Which port?","options":[],"spec":"","criteria":[],"testCmd":"","buildCmd":""})" },
        { " \n", false,
            R"({"done":false,"question":"Can you describe the desired behaviour in more detail?","options":[],"spec":"",)"
            R"("criteria":[],"testCmd":"","buildCmd":""})" },
        { "Use {port} 80. ", true,
            R"({"done":true,"question":"","options":[],"spec":"Use {port} 80.","criteria":["The change described in the )"
            R"(spec is implemented and the repo builds and tests pass"],"testCmd":"","buildCmd":""})" },
    };
    for (auto const& [text, forceDone, expected] : cases)
        EXPECT_EQ(json::encode(parseInterviewReply(text, forceDone)), expected);
}

TEST(InterviewReply, RecognisesAQuestionForTheTaskItself)
{
    EXPECT_TRUE(isGenericTaskRestatement(" What  do\nyou WANT the agent to build?"));
    EXPECT_TRUE(isGenericTaskRestatement("What specific bug fix is it?"));
    EXPECT_FALSE(isGenericTaskRestatement("Which port do you want?"));
    EXPECT_FALSE(isGenericTaskRestatement(" "));
}

TEST(InterviewReply, ACompletedReplyIsAPlanForTheTask)
{
    interviewModelReply const question {
        .question = "What do you want?", .options = { "a" }, .criteria = { " " }, .testCmd = "make test"
    };
    auto const completed = ensureCompletedInterviewReply("Mend it", question);
    EXPECT_EQ(json::encode(completed),
        R"({"done":true,"question":"","options":[],"spec":"Mend it","criteria":["The repository diff implements the )"
        R"(requested task.","Relevant automated tests for the affected code pass."],"testCmd":"make test","buildCmd":""})");
    auto const kept
        = ensureCompletedInterviewReply("Mend it", { .spec = "Mend the clock", .criteria = { "", "ticks" } });
    EXPECT_EQ(kept.spec, "Mend the clock");
    EXPECT_EQ(kept.criteria.size(), 2u);
}

TEST(InterviewReply, DroppedCriteriaLeaveGaps)
{
    EXPECT_EQ(json::encode(assignCriterionIDs({ " it ticks ", " ", "it rings" })),
        R"([{"ID":"c1","Text":"it ticks"},{"ID":"c3","Text":"it rings"}])");
}

TEST(InterviewInput, HoldsTheConversationAndTheProjectsCommands)
{
    using lifecycleprompt::InterviewInput;
    EXPECT_EQ(InterviewInput({}, "", "", false), "Conversation so far:\n");
    auto const input
        = InterviewInput({ { "", " Mend it " }, { "Which clock?", "The \"big\" one" } }, "go test", "", true);
    EXPECT_TRUE(input.starts_with("The user's task is already in the first answer"));
    EXPECT_TRUE(
        input.ends_with("\n\nConversation so far:\nQ: \nA: Mend it\nQ: Which clock?\nA: The \"big\" one\n"
                        "\nDetected commands - test: \"go test\" build: \"\" (suggest these unless the user said "
                        "otherwise).\n"
                        "\nYou have asked enough questions. You MUST set done=true now and produce the spec and "
                        "acceptance criteria.\n"))
        << input;
}

} // namespace
} // namespace zelvik::lifecycle
