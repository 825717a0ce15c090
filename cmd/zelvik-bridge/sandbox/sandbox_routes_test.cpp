#include "sandbox/test_sandbox.h"
#include "testing/cloud.h"
#include "testing/fake_model.h"

namespace zelvik::sandbox {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;
using ::testing::StartsWith;

struct SandboxRoutesTest : SandboxTest {
    SandboxRoutesTest() { sandbox.registerRoutes(routes); }

    // "<status> <body>"
    std::string call(std::string method, std::string const& name, std::string body = {})
    {
        http::Request request(std::move(method), "/code-agent/sandbox/" + name, std::move(body));
        http::RecordedReply reply;
        routes.serve(request, reply);
        return fmt::format("{} {}", reply.status(), text::trim(reply.body));
    }
    std::string post(std::string const& name, std::string body = {}) { return call("POST", name, std::move(body)); }

    std::size_t detections() const
    {
        return std::size_t(std::ranges::count(engine.calls("docker"), "info --format {{.ServerVersion}}"));
    }

    api::RouteTable routes;
};

TEST_F(SandboxRoutesTest, TheStatusRemembersTheEngineForEightSeconds)
{
    makeRun();
    std::string const expected
        = R"(200 {"activeRuns":1,"docker":{"available":true,"engine":"docker","version":"20.10.24"},)"
          R"("image":{"present":true,"tag":"zelvik-sandbox:1.0.0"},"maxConcurrent":2,"os":"windows"})";
    EXPECT_EQ(call("GET", "status"), expected);
    write(engine.home() / "no-image", "");
    clock.advance(8s - 1ns);
    EXPECT_THAT(call("GET", "status"), HasSubstr(R"("present":false)")) << "the image is not remembered";
    EXPECT_EQ(detections(), 1u);
    clock.advance(1ns);
    engine.remove("docker");
    EXPECT_THAT(call("GET", "status"), HasSubstr(R"("docker":{"available":false)"));

    EXPECT_EQ(call("POST", "status"), R"(405 {"error":"GET only"})");
    for (auto const* const name : { "preflight", "pull-image", "test-run", "clone-project" })
        EXPECT_EQ(call("GET", name), R"(405 {"error":"POST only"})");
}

TEST_F(SandboxRoutesTest, ThePreflightChecksTheToolsCredential)
{
    auto const credential = [&](std::string body) {
        auto const reply = post("preflight", std::move(body));
        return reply.substr(std::min(reply.size(), reply.find(R"({"id":"cred")")));
    };
    std::string const passed = R"({"id":"cred","label":"Model credential","status":"pass"}]})";
    EXPECT_EQ(credential(""), passed);
    EXPECT_EQ(credential(R"({"Cli":"cursor"})"), passed);
    EXPECT_EQ(credential(R"({"Cli":"claude"})"), passed);
    EXPECT_THAT(credential(R"({"cli":" Codex "})"), HasSubstr("no OpenAI credential found on this machine"));
    EXPECT_THAT(credential(R"({"Cli":"opencode"})"), HasSubstr("the OpenRouter key is delivered sealed at run time"));
    EXPECT_THAT(credential(R"({"Cli":"opencode","EngineProvider":"local"})"), HasSubstr("no local model installed"));
    testing::FakeModel const model(home / "data/models/chat.gguf");
    EXPECT_EQ(credential(R"({"Cli":"opencode","EngineProvider":"local"})"), passed);
}

TEST_F(SandboxRoutesTest, PullsAndTriesTheImage)
{
    write(engine.home() / "no-image", "");
    EXPECT_EQ(post("pull-image"), R"(200 {"image":"zelvik-sandbox:1.0.0","ok":true})");
    EXPECT_EQ(post("pull-image"), R"(200 {"image":"zelvik-sandbox:1.0.0","ok":true})");
    EXPECT_EQ(std::ranges::count(engine.calls("docker"), "pull zelvik-sandbox:1.0.0"), 1);
    EXPECT_EQ(post("test-run"), R"(200 {"ok":true,"output":"user=agent uid=1000"})");

    engine.add("docker", { .script = "case $1 in version|info) echo 1.0;; *) echo no such image >&2; exit 1;; esac" });
    EXPECT_EQ(post("pull-image"),
        R"(200 {"error":"could not pull the sandbox image zelvik-sandbox:1.0.0: no such image","ok":false})");
    EXPECT_EQ(post("test-run"), R"(200 {"error":"no such image","ok":false})");
    engine.remove("docker");
    for (auto const* const name : { "pull-image", "test-run" })
        EXPECT_THAT(post(name), StartsWith(R"(200 {"error":"docker is not available: )"));
}

TEST_F(SandboxRoutesTest, ClonesTheRepositoryOfACloudProject)
{
    EXPECT_THAT(post("clone-project", "{"), StartsWith(R"(400 {"error":"bad JSON: )"));
    EXPECT_EQ(post("clone-project", "{}"), R"(400 {"error":"ProjectID or ConnectorID is required"})");
    EXPECT_EQ(post("clone-project", R"({"ProjectID":7})"),
        R"(502 {"error":"not signed in - open the app and sign in first"})");

    testing::Cloud cloud;
    EXPECT_TRUE(config.change([&](Config& changed) {
        changed.api_base = cloud.base() + "//";
        changed.access_token = cloud.token;
    }));
    EXPECT_EQ(post("clone-project", R"({"ProjectID":7})"), R"-(502 {"error":"repo token request failed (HTTP 404)"})-");
    for (auto const& [body, error] : { std::pair("oops", "malformed repo token response"),
             std::pair(R"({"Token":"t"})", "the backend returned no usable repo credential") }) {
        cloud.script("/code-agent/repo-token", { .body = body, .times = 1 });
        EXPECT_EQ(post("clone-project", R"({"ProjectID":7})"), fmt::format(R"(502 {{"error":"{}"}})", error));
    }

    publish(source, "app.git");
    cloud.service.change([](auto& workspace) { workspace.repository = "https://git.example/app.git"; });
    auto const folder = home / "data/sandbox-repos/git-example-app";
    auto const cloned = fmt::format(R"(200 {{"path":"{}","repoURL":"https://git.example/app.git"}})", folder.native());
    EXPECT_EQ(post("clone-project", R"({"ConnectorID":3,"Branch":" main "})"), cloned);
    EXPECT_EQ(cloud.requests("/code-agent/repo-token").back().body, R"({"ConnectorID":3,"ProjectID":0})");
    write(folder / "mine", "kept");
    EXPECT_EQ(post("clone-project", R"({"ConnectorID":3})"), cloned);
    EXPECT_TRUE(std::filesystem::exists(folder / "mine")) << "updated, not cloned again";
    EXPECT_THAT(
        post("clone-project", R"({"ConnectorID":3,"Branch":"--upload-pack=x"})"), StartsWith(R"(200 {"error":)"));
}

} // namespace
} // namespace zelvik::sandbox
