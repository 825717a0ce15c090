// The planning interview through the real daemon, on a local model.

#include "test_runtime_program.h"

namespace zelvik {
namespace {

using InterviewProgram = testing::RuntimeProgram;

TEST_F(InterviewProgram, ALocalModelPlansABuild)
{
    constexpr auto plan = R"({"done":true,"question":"","options":[],"spec":"Mend the clock","criteria":["It ticks"],)"
                          R"("testCmd":"make test","buildCmd":""})";
    testing::FakeModel const model(data / "models/chat.gguf", { .responses = { { { { .content = plan } } } } });
    startDaemon();
    signIn();

    auto const response
        = send("POST", "/code-agent/interview", R"({"Answers":[{"Q":"","A":"Mend the clock"}]})").value();
    ASSERT_EQ(response.status, 200) << response.body;
    auto const reply = json::decode(response.body).value();
    EXPECT_EQ(reply.textAt("DraftSpec"), "Mend the clock");
    EXPECT_EQ(json::encode(*reply.find("Criteria")), R"([{"ID":"c1","Text":"It ticks"}])");
    EXPECT_EQ(reply.find("LifecycleEvidence")->textAt("selectedInstanceId"), "local-desktop");

    auto const requests = model.requests();
    ASSERT_EQ(requests.size(), 1u);
    EXPECT_EQ(requests[0].body.find("response_format")->textAt("type"), "json_schema");
}

} // namespace
} // namespace zelvik
