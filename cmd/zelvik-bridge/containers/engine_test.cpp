#include "containers/engine.h"

#include "containers/preflight.h"
#include "containers/shutdown_registry.h"
#include "platform/system.h"
#include "testing/error_text.h"
#include "testing/fake_tools.h"

#include <future>
#include <gmock/gmock.h>

namespace zelvik::containers {
namespace {

using namespace std::chrono_literals;
using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using testing::errorText;
using ::testing::HasSubstr;
using ::testing::IsSupersetOf;
using ::testing::Not;
using ::testing::StartsWith;

Context const forever = Context::background();

// Engine programs that are shell scripts. A script is the body of a case over the engine's command.
struct EngineTest : ::testing::Test {
    void add(std::string const& program, std::string const& cases)
    {
        engines.add(program, { .script = fmt::format("case $1 in\n{}\nesac", cases) });
    }

    testing::FakeTools engines;
    launch::Environment const environment { engines.environment() };
    Client client { environment };
};

constexpr char workingDocker[] = "version) echo 20.10.24;; info) [ $3 = '{{.ServerVersion}}' ];;";
constexpr char workingPodman[] = "version) echo 4.3.1;; info) [ $3 = '{{.Version.Version}}' ];;";
constexpr char stoppedDocker[] = "*) echo; printf 'Cannot connect.\nIs it running?\n' >&2; exit 1;;";

TEST_F(EngineTest, FindsTheEngineThatRuns)
{
    struct {
        char const* docker;
        char const* podman;
        char const* info;
    } const cases[] = {
        { workingDocker, workingPodman, R"({"available":true,"engine":"docker","version":"20.10.24"})" },
        { "version) echo 'Server: 24.0.7-ce, build 1';;", nullptr,
            R"({"available":true,"engine":"docker","version":"24.0.7-ce"})" },
        { stoppedDocker, workingPodman, R"({"available":true,"engine":"podman","version":"4.3.1"})" },
        { nullptr, workingPodman, R"({"available":true,"engine":"podman","version":"4.3.1"})" },
        { stoppedDocker, nullptr, R"({"available":false,"engine":"docker","version":"","error":"Cannot connect."})" },
        { "version) echo 20.10.24;; *) exit 1;;", stoppedDocker,
            R"({"available":false,"engine":"docker","version":"","error":"daemon not responding"})" },
        { nullptr, "*) echo 'time=\"…\" level=warning' >&2; echo 'Error: no newuidmap' >&2; exit 125;;",
            R"({"available":false,"engine":"docker","version":"","error":"Error: no newuidmap"})" },
    };
    for (auto const& [docker, podman, info] : cases) {
        engines.remove("docker");
        engines.remove("podman");
        if (docker)
            add("docker", docker);
        if (podman)
            add("podman", podman);
        EXPECT_EQ(json::encode(client.Detect(forever)), info);
    }
    engines.remove("docker");
    engines.remove("podman");
    EXPECT_THAT(client.Detect(forever).Error, HasSubstr("docker"));
}

TEST_F(EngineTest, PullsAMissingImageOnce)
{
    add("docker", "image) [ -e $HOME/image ];; pull) echo layer 1; echo layer 2 >&2; touch $HOME/image;;");
    std::string progress;
    auto const ensure = [&] { return client.EnsureImage(forever, [&](auto line) { progress.append(line) += ';'; }); };
    EXPECT_EQ(errorText(ensure()), "");
    EXPECT_EQ(errorText(ensure()), "");
    EXPECT_THAT(progress, AllOf(HasSubstr("layer 1;"), HasSubstr("layer 2;")));
    EXPECT_THAT(engines.calls("docker"),
        ElementsAre(StartsWith("image inspect zelvik-sandbox:1.0.0 "), "pull zelvik-sandbox:1.0.0",
            StartsWith("image inspect ")));

    add("docker", "image) exit 1;; pull) echo access denied >&2; exit 1;;");
    EXPECT_EQ(errorText(ensure()), "could not pull the sandbox image zelvik-sandbox:1.0.0: access denied");
}

TEST_F(EngineTest, StartsAHardenedContainerForTheFoldersOwner)
{
    RunOpts const options { .Name = "box",
        .Workdir = "/workspace",
        .Mounts = { { "/home/ada/a,\"b\"", "/workspace" }, { "/tmp/git", "/workspace/.git", true } },
        .Env = { "A=b c" },
        .SocketFolder = "/run/sockets" };
    constexpr char hardening[]
        = "--cap-drop=ALL --security-opt=no-new-privileges --pids-limit=512 --memory=4g --cpus=2";
    constexpr char mounts[] = R"(--mount type=bind,"source=/home/ada/a,""b""",target=/workspace )"
                              "--mount type=bind,source=/tmp/git,target=/workspace/.git,readonly "
                              "--mount type=bind,source=/run/sockets,target=/run/zelvik,readonly -w /workspace -e A "
                              "--add-host=host.zelvik.internal:127.0.0.1 zelvik-sandbox:1.0.0 sleep infinity";

    add("docker", fmt::format("{} run) echo 0123 $A;;", workingDocker));
    client.Detect(forever);
    EXPECT_EQ(client.RunContainer(forever, options).value(), "0123 b c");
    auto const [user, group] = currentUser();
    EXPECT_THAT(engines.calls("docker").back(),
        AllOf(StartsWith("run -d --init --name box "), HasSubstr(hardening),
            HasSubstr(fmt::format(" --user {}:{} -e HOME=/home/agent --mount ", user, group)), EndsWith(mounts)));

    engines.remove("docker");
    add("podman", fmt::format("{} run) echo 4567cdef;;", workingPodman));
    client.Detect(forever);
    EXPECT_EQ(client.RunContainer(forever, options).value(), "4567cdef");
    EXPECT_THAT(engines.calls("podman").back(),
        AllOf(HasSubstr(hardening), HasSubstr(" --user agent --userns=keep-id:uid=1000,gid=1000 "), EndsWith(mounts)));
}

TEST_F(EngineTest, RelaysPortsToSockets)
{
    RunOpts const options { .Name = "box", .SocketFolder = "/run/sockets", .Ports = { { 4000, "gateway" } } };
    add("docker", "run) echo 1;; exec) [ $2 = -d ] || [ ${7} = 4000 ];;");
    EXPECT_EQ(errorText(client.RunContainer(forever, options)), "");
    EXPECT_THAT(engines.calls("docker"),
        Contains("exec -d box socat TCP-LISTEN:4000,bind=127.0.0.1,fork UNIX-CONNECT:/run/zelvik/gateway"));

    add("docker", "run) echo 1;; exec) echo no socat; exit 1;;");
    EXPECT_EQ(errorText(client.RunContainer(forever, options)),
        "could not connect the sandbox container to the model gateway: no socat");
}

TEST_F(EngineTest, LeavesNoContainerOfAFailedStart)
{
    ShutdownRegistry registry;
    int cleanups = 0;
    auto const start = [&](std::string const& name) {
        return errorText(registry.RunRegisteredContainer(forever, client, { .Name = name }, [&] { ++cleanups; }));
    };
    add("docker", "run) echo no space left >&2; exit 125;;");
    EXPECT_EQ(start("a"), "could not start the sandbox container: exit status 125: no space left");
    EXPECT_THAT(engines.calls("docker"), ElementsAre(StartsWith("run "), "stop -t 5 a", "rm -f a"));
    add("docker", "run) exit 125;;");
    EXPECT_EQ(start("a"), "could not start the sandbox container: exit status 125");
    EXPECT_EQ(cleanups, 2);

    add("docker", "run) ;;");
    for (auto const* name : { "b", "c", "d" })
        EXPECT_EQ(start(name), "");
    registry.Remove("c");
    EXPECT_EQ(cleanups, 2);
    registry.StopAll(client);
    EXPECT_EQ(cleanups, 4);
    EXPECT_THAT(engines.calls("docker"), IsSupersetOf({ "rm -f b", "rm -f d" }));
    EXPECT_THAT(engines.calls("docker"), Not(Contains("rm -f c")));

    EXPECT_EQ(start("e"), "sandbox bridge is shutting down");
    EXPECT_EQ(engines.calls("docker").back(), "rm -f e");
    EXPECT_EQ(cleanups, 5);
}

TEST_F(EngineTest, RunsProgramsInAContainer)
{
    add("docker", "exec) shift 6; exec \"$@\";;");
    std::vector<std::string> lines;
    auto const execute = [&](std::string const& script, std::size_t tailBytes = 2000) {
        return errorText(client.Exec(forever,
            { .Container = "box",
                .Workdir = "/workspace",
                .Env = { "A=b" },
                .Argv = { "sh", "-c", script },
                .TailBytes = tailBytes },
            [&](auto line) { lines.emplace_back(line); }));
    };
    EXPECT_EQ(execute("echo one; echo '\x1b[0mtwo'"), "");
    EXPECT_THAT(lines, ElementsAre("one", "two"));
    EXPECT_EQ(engines.calls("docker").back(), "exec -w /workspace -e A=b box sh -c echo one; echo '\x1b[0mtwo'");
    EXPECT_EQ(execute("exit 3"), "exit status 3");
    EXPECT_EQ(execute("echo one; echo two; echo three; exit 3", 8), "exit status 3: o\nthree");

    add("docker", "exec) cat;;");
    std::string output;
    EXPECT_TRUE(client.Exec(
        forever, { .Container = "box", .Argv = { "tool" }, .Input = "task" }, [&](auto line) { output += line; }));
    EXPECT_EQ(output, "task");
    EXPECT_EQ(engines.calls("docker").back(), "exec -i box tool");
}

TEST_F(EngineTest, KillsTheContainerOfACancelledProgram)
{
    add("docker", "exec) echo started; exec sleep 1000;;");
    Cancellation stop(forever);
    auto const result = client.Exec(stop.context(), { .Container = "box" }, [&](auto) { stop.cancel(); });
    EXPECT_TRUE(result.error().is(Cause::Cancelled));
    EXPECT_EQ(engines.calls("docker").back(), "kill box");
}

TEST_F(EngineTest, TellsWhatTheSandboxLacks)
{
    auto const preflight = [&](PreflightOpts const& options) {
        auto const result = Preflight(forever, client, options);
        std::string text = result.OK ? "ok" : "not ok";
        for (auto const& check : result.Checks)
            text += fmt::format("\n{} {} {}", check.ID, check.Status, check.FixIt.empty() ? check.Detail : check.FixIt);
        return text;
    };
    add("docker", stoppedDocker);
    EXPECT_THAT(preflight({}),
        AllOf(StartsWith("not ok\ndaemon fail Install and start Docker Desktop (or Docker Engine), then re-run the "
                         "checks.\ndisk "),
            EndsWith("\nimage fail Start the container engine first.")));
    EXPECT_THAT(engines.calls("docker"), Not(Contains(StartsWith("image"))));

    add("podman", fmt::format("{} image) ;;", workingPodman));
    EXPECT_EQ(preflight({ .DataDir = "/missing", .CredCheck = Check { .ID = "cred", .Detail = "signed in" } }),
        "ok\ndaemon pass podman 4.3.1\ndisk warn could not determine free space: measure /missing: no such file or "
        "directory\nimage pass zelvik-sandbox:1.0.0\ncred pass signed in");
    EXPECT_THAT(preflight({ .CredCheck = Check { .ID = "cred", .Status = "fail" } }), StartsWith("not ok"));

    add("podman", fmt::format("{} image) exit 1;;", workingPodman));
    EXPECT_THAT(preflight({}),
        EndsWith("\nimage fail Download the sandbox image from the Enable Local Sandbox panel (a "
                 "one-time pull)."));
}

} // namespace
} // namespace zelvik::containers
