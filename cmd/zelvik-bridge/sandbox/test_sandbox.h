// The sandbox with a container engine that is a shell script. A "container" is a folder, and its programs run on this
// computer: in the worktree, with the container's environment and the fake tools in their PATH.
#pragma once

#include "generation/frames.h"
#include "runs/test_runs.h"
#include "sandbox/sandbox.h"
#include "testing/fake_tools.h"

#include <thread>

namespace zelvik::sandbox {

// Keeps one folder for each container: $HOME/containers/<name>, with its worktree, environment and socket folder.
inline constexpr char fakeEngine[] = R"(
containers=$HOME/containers
case $1 in
version) echo 20.10.24;;
info) echo 20.10.24;;
image) [ ! -e $HOME/no-image ];;
pull) echo 'pulling'; rm $HOME/no-image;;
run)
    [ "$2" = --rm ] && { echo 'user=agent uid=1000'; exit; }
    [ ! -e $HOME/broken ] || { echo 'no space left' >&2; exit 125; }
    while [ $# -gt 0 ]; do
        case $1 in
        --name) name=$2; mkdir -p $containers/$name; : > $containers/$name/env;;
        -e) printf '%s\n' "$2" >> $containers/$name/env;;
        --mount) case $2 in
            *target=/workspace) source=${2#*source=}; ln -s "${source%%,*}" $containers/$name/worktree;;
            *target=/run/zelvik*) source=${2#*source=}; ln -s "${source%%,*}" $containers/$name/sockets;;
            esac;;
        esac
        shift
    done
    echo 0123;;
exec)
    [ "$2" != -d ] || exit 0
    shift
    [ "$1" != -w ] || shift 2
    container=$containers/$1
    [ -d $container ] || { echo "no such container: $1" >&2; exit 1; }
    shift
    [ "$1" != sh ] || exit 0
    cd $container/worktree
    set -- CONTAINER=$container PATH="$PATH" HOME=$container "$@"
    while IFS= read -r entry; do set -- "$entry" "$@"; done < $container/env
    exec env -i "$@";;
kill|rm) for name; do :; done; rm -rf $containers/$name;;
esac)";

struct SandboxTest : ::testing::Test, testing::GitSandbox {
    SandboxTest() { engine.add("docker", { .script = fakeEngine }); }
    ~SandboxTest() override
    {
        sandbox.engine.sandboxShutdownAll();
        EXPECT_TRUE(tasks.join(std::chrono::seconds(20)).empty());
    }

    std::shared_ptr<runs::codeAgentRun> makeRun(std::string cli = "claude", runs::RunParameters parameters = {})
    {
        auto run = std::make_shared<runs::codeAgentRun>(runs::RunRecord { .ID = "run-1",
                                                            .Workspace = source,
                                                            .Task = "Mend it",
                                                            .Cli = std::move(cli),
                                                            .Branch = "work",
                                                            .State = runs::RunState::running,
                                                            .Transport = "local-sandbox",
                                                            .Model = "small" },
            std::move(parameters), [] {});
        runs.codeAgents().put(run);
        return run;
    }

    // The folders of containers that are still there, and what they have left in the temporary folder.
    std::vector<std::string> leftovers() const
    {
        std::vector<std::string> found;
        std::error_code failure;
        for (auto const& folder : { engine.home() / "containers", temporaryFolder() }) {
            for (auto const& entry : std::filesystem::directory_iterator(folder, failure)) {
                auto const name = entry.path().filename().native();
                if (name.starts_with("zelvik-sbx-") || name.starts_with("zelvik-sandbox-"))
                    found.push_back(name);
            }
        }
        return found;
    }

    Context const forever = Context::background();
    Path const source = repository("source");
    Path const temporary = home / "tmp";
    bool const hasTemporary = std::filesystem::create_directory(temporary);
    testing::EnvironmentVariable const temporaryVariable { "TMPDIR", temporary.native() };
    ConfigStore config { home / "config.json", { .bridge_port = 4747, .local_data_dir = (home / "data").native() } };
    testing::RecordedLog log;
    testing::TestClock clock;
    testing::FakeTools engine;
    std::vector<std::string> variables = [this] {
        auto entries = engine.environment();
        entries.emplace_back("CLAUDE_CODE_OAUTH_TOKEN=the-real-secret");
        return entries;
    }();
    launch::Environment environment { variables };
    Tasks tasks { forever, log };
    std::unique_ptr<DB> const cache = OpenDB(home / "cache.db").value();
    generation::Generation generations { config, *cache, tasks, log, clock };
    llmserver::LocalModels localModels { config, tasks, log };
    runs::Runs runs { config, log, nullptr, clock };
    gateway::modelCredentialGateway gateway {
        { { "anthropic", "http://127.0.0.1:1" }, { "openai", "" }, { "openrouter", "" } }, clock
    };
    Sandbox sandbox { { .models = { config, environment, gateway, localModels },
        .answers = generations.answers,
        .runs = runs,
        .log = log,
        .clock = clock } };
};

} // namespace zelvik::sandbox
