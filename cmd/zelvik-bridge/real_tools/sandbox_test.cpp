// A run in the sandbox, with a real coding tool in a real container. Podman keeps everything in the test's home
// folder.

#include "platform/system.h"
#include "test_runtime_program.h"
#include "testing/model_api/scripted_model.h"

namespace zelvik {
namespace {

using namespace std::chrono_literals;
using ::testing::AllOf;
using ::testing::Each;
using ::testing::Field;
using ::testing::HasSubstr;
using ::testing::Not;

// Podman with the image of the sandbox. It keeps everything in a folder of its own.
class Engine {
public:
    Engine()
    {
        // The containers have no network but their own loopback interface.
        replaceFile(home_ / "containers.conf", "[containers]\nnetns = \"none\"\n", Access::Private).value();
        makeFolder(home_ / "run", Access::Private).value();
        if (auto const info = execute("podman", { "info" }); !info.exit.succeeded()) {
            problem = "Podman doesn't work here: " + info.err;
            return;
        }
        auto const imported = execute(ZELVIK_SOURCE "/cmd/zelvik-bridge/real_tools/sandbox_image", { image });
        EXPECT_TRUE(imported.exit.succeeded()) << imported.err;
        auto const container = execute("podman",
            { "run", "--rm", "--init", "--userns=keep-id:uid=1000,gid=1000", "--pids-limit=512", "--memory=4g",
                "--cpus=2", image, "id" });
        if (!container.exit.succeeded())
            problem = "No container can start here: " + container.err;
    }
    Engine(Engine const&) = delete;
    ~Engine()
    {
        // Some files belong to the further user ids that only Podman can use.
        execute("podman", { "system", "reset", "--force" });
    }

    Output execute(std::string program, std::vector<std::string> arguments, Path const& folder = {}) const
    {
        auto variables = environment;
        variables.insert(variables.end(), { "HOME=" + home_.path().native(), "PATH=/usr/bin:/bin" });
        auto output = run(Context::background().withTimeout(120s),
            { .program = std::move(program),
                .arguments = std::move(arguments),
                .environment = std::move(variables),
                .folder = folder,
                .inheritEnvironment = false });
        return output ? *std::move(output) : Output { .exit = { .status = -1 }, .err = output.error().text() };
    }

private:
    static constexpr char image[] = "zelvik-sandbox:1.0.0";
    testing::TemporaryHome const home_;

public:
    std::vector<std::string> const environment { "XDG_DATA_HOME=" + (home_ / "data").native(),
        "XDG_RUNTIME_DIR=" + (home_ / "run").native(), "CONTAINERS_CONF=" + (home_ / "containers.conf").native(),
        "STORAGE_DRIVER=overlay" };
    std::string problem; // why the tests can't run
};

struct Tool {
    std::string name;
    std::string credential;      // the variable with the user's credential
    std::string providerAddress; // the variable with the address that the gateway uses

    friend std::ostream& operator<<(std::ostream& out, Tool const& tool) { return out << tool.name; }
};

class RealSandbox : public testing::RuntimeProgram, public ::testing::WithParamInterface<Tool> {
protected:
    static void SetUpTestSuite() { engine.emplace(); }
    static void TearDownTestSuite() { engine.reset(); }

    void SetUp() override
    {
        if (!engine->problem.empty())
            GTEST_SKIP() << engine->problem;
        makeFolder(home / "bin", Access::Private).value();
        for (auto const* const program : { "podman", "newuidmap", "newgidmap", "git", "sh" })
            std::filesystem::create_symlink(findProgram(program, "/usr/bin").value(), home / "bin" / program);
        makeFolder(project, Access::Private).value();
        git({ "init", "--quiet", "--initial-branch=main" });
        git({ "-c", "user.name=Ada", "-c", "user.email=ada@example.com", "commit", "--quiet", "--allow-empty", "-m",
            "New" });
    }

    std::string git(std::vector<std::string> arguments) const
    {
        auto const output = engine->execute("git", std::move(arguments), project);
        EXPECT_TRUE(output.exit.succeeded()) << output.err;
        return output.out;
    }

    // Returns the run's id.
    std::string startRun()
    {
        auto environment = engine->environment;
        environment.insert(environment.end(),
            { GetParam().credential + "=the-real-credential", GetParam().providerAddress + "=" + model.url() });
        startDaemon(environment);
        auto const started = daemon->send("POST", "/code-agent/run",
            json::encode(json::Object { { "Workspace", project.native() }, { "Task", "List what is broken" },
                { "Cli", GetParam().name }, { "Branch", "work" }, { "Transport", "local-sandbox" } }));
        EXPECT_EQ(started.status, 200) << started.body;
        return std::string(json::decode(started.body).value_or(json::Value()).textAt("id"));
    }

    // Waits until the run has ended.
    std::string outputOf(std::string const& run) const
    {
        return send("GET", "/code-agent/attach?runId=" + run).value_or(http::ClientResponse()).body;
    }

    // The work has been committed and the container is gone.
    void checkResult() const
    {
        EXPECT_EQ(git({ "show", "work:list.txt" }), "kettle\n");
        EXPECT_EQ(git({ "log", "--format=%s", "main..work" }), "code-agent: List what is broken\n");
        EXPECT_EQ(engine->execute("podman", { "ps", "--all", "--quiet" }).out, "");
    }

    static inline std::optional<Engine> engine; // shared, because importing the image takes a while
    Path const project = home / "project";
    testing::ScriptedModel model;
};

// For a shell in the container: asks the daemon for a page, and prints the first line of the response.
std::string request(std::string_view path)
{
    return fmt::format("address=${{ANTHROPIC_BASE_URL:-$OPENAI_BASE_URL}}; server=${{address#http://}}; printf 'GET {} "
                       "HTTP/1.0\\r\\nHost: localhost\\r\\n\\r\\n' | "
                       "socat -t 10 - TCP:${{server%%/*}} | head -n 1; ",
        path);
}

auto const nameOf = [](auto const& info) { return info.param.name; };
INSTANTIATE_TEST_SUITE_P(, RealSandbox,
    ::testing::Values(Tool { "claude", "CLAUDE_CODE_OAUTH_TOKEN", "ZELVIK_GATEWAY_ANTHROPIC_URL" },
        Tool { "codex", "OPENAI_API_KEY", "ZELVIK_GATEWAY_OPENAI_URL" }),
    nameOf);

TEST_P(RealSandbox, WorksWithoutTheCredential)
{
    // In files and in the environment of all processes, where the grant is found. The pattern doesn't find itself.
    constexpr char search[] = "/bin/grep -rls 'the-real-[c]redential' /proc/[0-9]*/environ /etc /home /repo-git /run "
                              "/tmp /workspace; /bin/grep -qs 'zvg_' /proc/[0-9]*/environ && echo searched";
    model.script({ testing::runCommand(search),
        testing::runCommand(request("/health") + request("/internal/model-gateway/anthropic/v1/models")),
        testing::writeFile("/workspace/list.txt", "kettle\n"), testing::say("<promise>COMPLETE</promise>") });
    auto const output = outputOf(startRun());
    EXPECT_THAT(output, HasSubstr("[sandbox] completed in 1 iteration(s)"));
    checkResult();

    auto const requests = model.requests();
    ASSERT_EQ(requests.size(), 4u) << output;
    EXPECT_THAT(requests, Each(Field(&testing::ModelApiRequest::authorization, "Bearer the-real-credential")));
    EXPECT_THAT(requests[1].toolResult, AllOf(HasSubstr("searched"), Not(HasSubstr("/")))); // no file
    EXPECT_EQ(daemon->send("GET", "/health").status, 200);
    EXPECT_THAT(requests[2].toolResult, AllOf(HasSubstr(" 404 "), HasSubstr(" 401 ")));
}

TEST_P(RealSandbox, KeepsTheWorkOfAStoppedRun)
{
    model.script({ testing::writeFile("/workspace/list.txt", "kettle\n"), testing::runCommand("sleep 1000") });
    auto const run = startRun();
    ASSERT_TRUE(model.waitForRequests(2)) << outputOf(run);
    daemon->send("POST", "/code-agent/stop", json::encode(json::Object { { "RunID", run } }));
    EXPECT_THAT(outputOf(run), HasSubstr("run stopped"));
    checkResult();
}

} // namespace
} // namespace zelvik
