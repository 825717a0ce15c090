#include "builds/build_steps.h"

#include "base/text.h"
#include "containers/engine_program.h"
#include "git/git.h"
#include "lifecycle/check_skills.h"
#include "lifecycle/judge.h"
#include "runs/dependency_links.h"
#include "runs/run_diff.h"
#include "runs/run_work.h"
#include "runs/sandbox_limit.h"
#include "runs/worktree_commit.h"

namespace zelvik::builds {
namespace {

constexpr std::size_t keptOutput = 600; // bytes of the coding tool's output, to explain its failure

} // namespace

BuildSteps::BuildSteps(Context const& context, Build const& build)
    : build_(build)
    , conventions_(lifecycle::readBaseReviewCriteria(context, build.run.record().runDir(), build.base))
    , reviewSkills_(build.services.completions.skills.gateSkillFetcher(
          build.request.ReviewSkillIDs, build.request.GateSkillSnapshots))
{
}

autoBuildDeps BuildSteps::deps()
{
    autoBuildDeps steps {
        .runAgent = std::bind_front(&BuildSteps::runAgent, this),
        .runCmd = runs::runShellCommand,
        .snapshot = std::bind_front(&BuildSteps::snapshot, this),
        .prepare = std::bind_front(&BuildSteps::prepare, this),
        .judge =
            [this](Context const& context, auto const&... what) {
                return lifecycle::judgeCriteria(context, build_.services.completions, build_.run, what...);
            },
        .review = std::bind_front(&BuildSteps::review, this),
        .lifecycleEvidence = [this] { return build_.run.snapshotLifecycleEvidence(); },
        .keepReport =
            [this](runs::buildReport const& report) {
                build_.run.change([&](runs::RunRecord& record) { record.Report = report; });
                (void)build_.services.runs.task.runs.store.persistRunManifest(build_.run);
            },
    };
    if (!build_.request.CheckSkillIDs.empty())
        steps.checks = std::bind_front(&BuildSteps::runChecks, this);
    return steps;
}

Result<> BuildSteps::runAgent(Context const& context, std::string const& task, EmitText const& emitText)
{
    auto const record = build_.run.record();
    auto const prompt = runs::noteOnFolder(record) + task;
    if (build_.sandbox) {
        auto const worked
            = build_.sandbox(context, prompt, [&](std::string_view line) { emitText(fmt::format("{}\n", line)); });
        if (!worked)
            runs::recordFailureCause(build_.run, "", containers::outputOf(worked.error()));
        return worked;
    }

    auto const& services = build_.services.runs.task;
    auto const& folder = record.runDir();
    if (auto const turn
        = services.runtimeTurns.runCodeAgentAdapterTurn(context, build_.run, folder, prompt, build_.generation)) {
        if (!*turn)
            runs::recordFailureCause(build_.run, turn->error().text(), "");
        return *turn;
    }

    std::mutex mutex; // OpenCode's output comes from several threads
    std::string output;
    auto const onOutput = [&](std::string_view text) {
        emitText(text);
        std::lock_guard const lock(mutex);
        output += text;
        if (output.size() > keptOutput)
            output.erase(0, output.size() - keptOutput);
    };
    auto const worked = record.Cli == "opencode"
        ? services.openCode(context, build_.run, prompt, onOutput)
        : services.tools.runEditTurn(context, build_.run, folder, prompt, {}, onOutput);
    if (!worked)
        runs::recordFailureCause(build_.run, worked.error().text(), output);
    if (worked || text::isBlank(output))
        return within(record.Cli, worked);
    return fail("{}: {}: {}", record.Cli, worked.error().text(), text::trim(output));
}

Result<std::string> BuildSteps::snapshot(Context const& context)
{
    TRY(commitIteration(build_));
    auto diff = runs::committedPatch(context, build_.run.record());
    if (!diff)
        return fail(git::withGitMessage(diff.error()).within("collect code-agent branch diff"));
    return diff;
}

runs::DependencyInstall BuildSteps::prepare(Context const& context)
{
    if (hasInstalled_)
        return {};
    auto const record = build_.run.record();
    auto install = runs::installChangedDependencies(context, record.Workspace, record.runDir(), build_.base);
    hasInstalled_ = install.ran;
    // pnpm makes hard links to the user's store, and the tool may edit a package. The container still runs, so files
    // can vanish meanwhile; that is no failure of the install.
    if (install.ran && build_.sandbox)
        (void)runs::separateDepDirs(context, record.Workspace, record.runDir());
    return install;
}

lifecycle::reviewResult BuildSteps::review(Context const& context, std::string const& diff)
{
    auto const skills = completions::fetchOrgSkills(context, reviewSkills_);
    if (!skills)
        return { .Findings = { { "major", skills.error().text() } },
            .Failure = skills.error().within("load the review's skills") };
    return lifecycle::runLifecycleReview(context, build_.services.completions, build_.run, diff, conventions_, *skills);
}

std::vector<runs::checkSkillOutcome> BuildSteps::runChecks(
    Context const& context, std::string const& diff, std::string const& verification)
{
    auto& completions = build_.services.completions;
    auto const& [ids, snapshots] = std::tie(build_.request.CheckSkillIDs, build_.request.GateSkillSnapshots);
    return lifecycle::runCheckSkillsWithFetcher(context, completions, build_.run,
        { .skillIDs = ids,
            .diff = diff,
            .verification = verification,
            .contextSkills
            = completions::fetchOrgSkills(context, reviewSkills_).value_or(std::vector<completions::Skill>()),
            .fetcher = completions.skills.gateSkillFetcher(ids, snapshots) });
}

Result<> commitIteration(Build const& build)
{
    return runs::checkBranchLeft(
        TRY(runs::commitWorktree(Context::background(), build.run, "autonomous build iteration")));
}

} // namespace zelvik::builds
