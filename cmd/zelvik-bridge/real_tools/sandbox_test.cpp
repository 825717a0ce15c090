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

struct Tool {
    std::string name;
    std::string credential;      // the variable with the user's credential
    std::string providerAddress; // the variable with the address that the gateway uses

    friend std::ostream& operator<<(std::ostream& out, Tool const& tool) { return out << tool.name; }
};

class RealSandbox : public testing::RuntimeProgram, public ::testing::WithParamInterface<Tool> {
protected:
    void SetUp() override
    {
        std::filesystem::create_directories(home / "bin");
        std::filesystem::create_directories(home / "run");
        for (auto const* const program : { "podman", "newuidmap", "newgidmap", "git", "sh" }) {
            if (auto const path = findProgram(program, "/usr/bin"))
                std::filesystem::create_symlink(*path, home / "bin" / program);
        }
        // The containers have no network but their own loopback interface.
        replaceFile(home / "containers.conf", "[containers]\nnetns = \"none\"\n", Access::Private).value();

        if (auto const engine = execute("podman", { "info" }); !engine.exit.succeeded())
            GTEST_SKIP() << "Podman doesn't work here: " << engine.err;
        auto const imported = execute(
            ZELVIK_SOURCE "/cmd/zelvik-bridge/real_tools/sandbox_image", { "zelvik-sandbox:1.0.0", GetParam().name });
        ASSERT_TRUE(imported.exit.succeeded()) << imported.err;
        auto const container = execute("podman",
            { "run", "--rm", "--init", "--userns=keep-id:uid=1000,gid=1000", "--pids-limit=512", "--memory=4g",
                "--cpus=2", "zelvik-sandbox:1.0.0", "id" });
        if (!container.exit.succeeded())
            GTEST_SKIP() << "No container can start here: " << container.err;
    }

    ~RealSandbox() override
    {
        // Some files belong to the further user ids that only Podman can use.
        execute("podman", { "system", "reset", "--force" });
    }

    Output execute(std::string program, std::vector<std::string> arguments, Path const& folder = {}) const
    {
        auto environment = environment_;
        environment.push_back("PATH=/usr/bin:/bin");
        auto output = run(Context::background().withTimeout(120s),
            { .program = std::move(program),
                .arguments = std::move(arguments),
                .environment = std::move(environment),
                .folder = folder,
                .inheritEnvironment = false });
        return output ? *std::move(output) : Output { .exit = { .status = -1 }, .err = output.error().text() };
    }

    std::string git(std::vector<std::string> arguments) const
    {
        auto const output = execute("git", std::move(arguments), project);
        EXPECT_TRUE(output.exit.succeeded()) << output.err;
        return output.out;
    }

    Path const project = home / "project";
    testing::ScriptedModel model;
    std::vector<std::string> const environment_ { "HOME=" + home.path().native(),
        "XDG_RUNTIME_DIR=" + (home / "run").native(), "CONTAINERS_CONF=" + (home / "containers.conf").native(),
        "STORAGE_DRIVER=overlay", GetParam().credential + "=the-real-credential",
        GetParam().providerAddress + "=" + model.url() };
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

TEST_P(RealSandbox, WritesAndCommitsAFileWithoutTheCredential)
{
    std::filesystem::create_directory(project);
    git({ "init", "--quiet", "--initial-branch=main" });
    git({ "-c", "user.name=Ada", "-c", "user.email=ada@example.com", "commit", "--quiet", "--allow-empty", "-m",
        "New" });
    startDaemon(environment_);
    ASSERT_EQ(daemon->send("GET", "/health").status, 200);

    // In files and in the environment of all processes, where the grant is found. The pattern doesn't find itself.
    constexpr char search[] = "/bin/grep -rls 'the-real-[c]redential' /proc/[0-9]*/environ /etc /home /repo-git /run "
                              "/tmp /workspace; /bin/grep -qs 'zvg_' /proc/[0-9]*/environ && echo searched";
    model.script({ testing::runCommand(search),
        testing::runCommand(request("/health") + request("/internal/model-gateway/anthropic/v1/models")),
        testing::writeFile("/workspace/list.txt", "kettle\n"), testing::say("<promise>COMPLETE</promise>") });
    auto const started = daemon->send("POST", "/code-agent/run",
        json::encode(json::Object { { "Workspace", project.native() }, { "Task", "List what is broken" },
            { "Cli", GetParam().name }, { "Branch", "work" }, { "Transport", "local-sandbox" } }));
    ASSERT_EQ(started.status, 200) << started.body;
    auto const output
        = send("GET", fmt::format("/code-agent/attach?runId={}", json::decode(started.body)->textAt("id")))
              .value()
              .body;

    EXPECT_THAT(output, HasSubstr("[sandbox] completed in 1 iteration(s)"));
    EXPECT_EQ(git({ "show", "work:list.txt" }), "kettle\n");
    EXPECT_EQ(git({ "log", "--format=%s", "main..work" }), "code-agent: List what is broken\n");

    auto const requests = model.requests();
    ASSERT_EQ(requests.size(), 4u) << output;
    EXPECT_THAT(requests, Each(Field(&testing::ModelApiRequest::authorization, "Bearer the-real-credential")));
    EXPECT_THAT(requests[1].toolResult, AllOf(HasSubstr("searched"), Not(HasSubstr("/")))); // no file
    EXPECT_THAT(requests[2].toolResult, AllOf(HasSubstr(" 404 "), HasSubstr(" 401 ")));
    EXPECT_EQ(execute("podman", { "ps", "--all", "--quiet" }).out, "");
}

} // namespace
} // namespace zelvik
