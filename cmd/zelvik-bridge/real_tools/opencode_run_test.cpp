// Runs of the real OpenCode with the user's own settings and a company's proxy.

#include "code_agent_fixture.h"

namespace zelvik {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::Field;
using ::testing::HasSubstr;

using RealOpenCodeRun = testing::CodeAgentProject;

TEST_F(RealOpenCodeRun, UsesTheSignInThatWasMadeFromHereAndDeniesWhatTheUserDenies)
{
    std::filesystem::remove(home / ".local/share/opencode/auth.json");
    auto const file = home / ".config/opencode/opencode.json";
    auto settings = json::decode(readFile(file).value()).value();
    settings["permission"] = json::decode(R"({"bash":{"touch denied*":"deny"},"read":{"*.key":"deny"}})").value();
    replaceFile(file, json::encode(settings), Access::Private).value();
    replaceFile(project / "opencode.json", R"({"permission":{"bash":{"touch hidden*":"deny"}}})", Access::Private)
        .value();
    replaceFile(project / "bank.key", "4711", Access::Private).value();
    git({ "add", "." });
    git({ "-c", "user.name=Ada", "-c", "user.email=ada@example.com", "commit", "-q", "-m", "Add" });

    keepOnly({ "opencode" });
    startDaemon({ "http_proxy=http://127.0.0.1:1", "no_proxy=127.0.0.0/8" }); // nobody listens there
    model.script({ testing::runCommand("touch denied"), testing::runCommand("touch hidden"),
        testing::runCommand("touch ${XDG_DATA_HOME:-wanted}"), testing::openFile("bank.key"), testing::say("Done.") });
    auto const run = finish(startRun("/code-agent/run",
        { { "Workspace", project.native() }, { "Task", "Mend the kettle" }, { "Cli", "opencode" },
            { "Branch", "mend-kettle" }, { "Posture", "auto-accept-edits" }, { "EngineProvider", "subscription" },
            { "Model", "loopback/scripted" } }));
    EXPECT_EQ(run.State, "done") << run.Error;
    EXPECT_THAT(asked, ElementsAre("touch ${XDG_DATA_HOME:-wanted}"));
    auto const requests = model.requests();
    ASSERT_EQ(requests.size(), 5u);
    EXPECT_THAT(requests, Each(Field(&testing::ModelApiRequest::authorization, "Bearer dummy")));
    for (int const denied : { 1, 2, 4 })
        EXPECT_THAT(requests[denied].toolResult, HasSubstr("specified a rule which prevents")) << denied;
    EXPECT_EQ(git({ "diff", "--name-only", "main", "mend-kettle" }), "wanted") << "in the user's own data folder";
}

} // namespace
} // namespace zelvik
