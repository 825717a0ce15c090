/*
 * Builds a home folder in which a daemon can work with a fake cloud, model and coding tool. The
 * constructor fills bin, writes the config that points to the fake cloud and makes a project with
 * one commit. The commands for the daemon, the bridge and git then share one environment and
 * inherit nothing from the caller's. The link to git has to come before the first git call,
 * because bin is the only folder in that environment's PATH.
 */
#include "soak/soak_home.h"

#include "base/text.h"
#include "core/config_file.h"
#include "platform/system.h"
#include "programs.h"
#include "testing/script.h"

namespace zelvik::bench {

namespace {

constexpr int documents = 200;

testing::Workspace sampleWorkspace()
{
    testing::Workspace workspace;
    for (std::uint64_t id = 1; id <= documents; ++id) {
        workspace.documents.push_back({ .ID = id,
            .Title = fmt::format("Kettle {}", id),
            .Body = fmt::format("Descale kettle number {} with citric acid.", id),
            .UpdatedAt = "2026-03-14T09:00:00Z" });
    }
    return workspace;
}

// The model answers chats and judges builds, so its answer is a verdict. It takes about a third of a second.
testing::ModelScript modelScript()
{
    // Joined, the five pieces read {"results":[{"id":"c1","status":"met","reason":""}]}. Five
    // pauses of 60 ms make 300 ms.
    std::vector<testing::ModelStep> steps;
    for (auto const* piece : { R"({"results":)", R"([{"id":"c1",)", R"("status":"met",)", R"("reason":"")", "}]}" })
        steps.push_back({ .pauseMs = 60, .content = piece });
    return { .responses = { { .steps = std::move(steps) } }, .repeatLast = true };
}

testing::CodexScript codexScript()
{
    // Stands between the two other texts of a turn, so each turn asks for permission before its
    // last words.
    testing::CodexStep const approval { .text = "May I look?",
        .method = "item/commandExecution/requestApproval",
        .params = { { "itemId", "look" }, { "command", "ls kettles" } },
        .request = true };
    testing::CodexTurn const turn { .steps = { { .text = "Let me see." }, approval, { .text = "It is descaled." } } };
    return { .turns = std::vector(500, turn) };
}

// For the constructor, which can't return a Result and so has to throw.
template <class T>
void require(Result<T> const& done)
{
    if (!done)
        throw std::runtime_error(done.error().text());
}

} // namespace

// Members are initialised in the order of their declaration. model_ and codex_ take their paths
// from home_, so home_ must stay declared before them. The script in bin looks at its first
// argument: "exec" starts this program with "soak-tool" alone, and the rest goes to the fake with
// its arguments unchanged.
SoakHome::SoakHome()
    : cloud(sampleWorkspace())
    , model_(data() / "models/chat.gguf", modelScript())
    , codex_(path() / "codex", codexScript())
{
    // In a run the tool is this program (soak_tool.cpp), and in a turn it is the fake.
    testing::addProgram(path() / "bin/codex",
        fmt::format("[ \"$1\" = exec ] && exec '{}' soak-tool\nexec '{}' \"$@\"", executablePath().value().native(),
            codex_.program().native()));
    std::filesystem::create_symlink(findProgram("git").value_or("/usr/bin/git"), path() / "bin/git");

    Config const config {
        .api_base = cloud.base(), .access_token = cloud.token, .tenant_id = 1, .user_id = 1, .local_model_engine = "cpu"
    };
    require(makeFolder(configFile().parent_path(), Access::Private));
    require(createFile(configFile(), json::encode(config), Access::Private));

    require(makeFolder(project(), Access::Private));
    require(createFile(project() / "README", "Kettles\n", Access::Ordinary));
    require(git({ "init", "--quiet", "--initial-branch=main" }));
    require(git({ "add", "README" }));
    // A commit needs an author. HOME is a new folder and the system's git settings are off, so the
    // name and address are given here.
    require(git({ "-c", "user.name=Ada", "-c", "user.email=ada@example.com", "commit", "--quiet", "-m", "Begin" }));
}

std::vector<std::string> SoakHome::environment() const
{
    return { "HOME=" + path().native(), "PATH=" + (path() / "bin").native(), "TMPDIR=" + path().native(),
        "LLAMA_DIR=" + testing::fakeEnginesFolder().native(), "GIT_CONFIG_NOSYSTEM=1" };
}

Command SoakHome::daemon() const
{
    return { .program = ZELVIK_BRIDGE,
        .arguments = { "--mode", "daemon" },
        .environment = environment(),
        .inheritEnvironment = false };
}

Command SoakHome::stdioBridge() const
{
    return { .program = ZELVIK_BRIDGE, .environment = environment(), .inheritEnvironment = false };
}

Result<std::string> SoakHome::git(std::vector<std::string> arguments) const
{
    auto const output = TRY(outputOf({ .program = "git",
        .arguments = std::move(arguments),
        .environment = environment(),
        .folder = project(),
        .inheritEnvironment = false }));
    return std::string(text::trim(output));
}

} // namespace zelvik::bench
