#include "builds/agent_task.h"

#include "base/text.h"
#include "launch/pseudo_console.h"

#include <algorithm>

namespace zelvik::builds {
namespace {

constexpr std::string_view opening
    = "You are implementing this spec on the current branch. Make the code changes needed to satisfy every acceptance "
      "criterion and make the build and tests pass.\n"
      "\n"
      "HOW TO WORK EFFICIENTLY:\n"
      "- Make the edits that are needed directly. Don't read a file again that you have just written, and don't run "
      "`git status` or `git diff` repeatedly to confirm your own edits.\n"
      "- Run the test command at most once, as a sanity check, and then stop: a separate gate runs the full build and "
      "all tests after your turn.\n"
      "- Don't commit. The harness commits your work and opens the pull request.\n"
      "- End your turn as soon as the edits are in place, instead of exploring further.\n";

constexpr std::string_view resumed = "\nThis build was resumed. What it has changed before is on this branch: keep "
                                     "that, see what is still missing, and finish it.\n";

constexpr std::size_t outputLines = 40;
constexpr std::size_t evidenceLines = 80;
constexpr std::size_t longestOutput = 64 << 10;

} // namespace

std::string buildAgentTask(runs::codeAgentBuildRequest const& request, runs::buildReport const& report)
{
    auto task = fmt::format("{}\nSPEC:\n{}\n\nACCEPTANCE CRITERIA:\n", opening, text::trim(request.Spec));
    for (auto const& criterion : request.Criteria)
        task += fmt::format("- {}\n", criterion.Text);
    if (report.Iterations > 1)
        task += fmt::format("\nThis is iteration {}. Previous attempt did not fully pass.\n", report.Iterations);
    else if (request.Resume)
        task += resumed;
    else
        return task;

    auto const isUnmet = [](runs::criterionResult const& result) { return result.Status != "met"; };
    if (std::ranges::any_of(report.Criteria, isUnmet))
        task += "Still unmet:\n";
    for (auto const& result : report.Criteria) {
        if (isUnmet(result))
            task += fmt::format("- {} ({})\n", result.Text, result.Reason);
    }
    if (auto const output = endOfOutput(report.VerificationText, outputLines); !output.empty())
        task += fmt::format("\nLatest test output:\n{}\n", output);
    return task;
}

std::string remediationTask(std::vector<runs::reviewFinding> const& findings)
{
    std::vector<std::string> lines;
    for (auto const& finding : findings)
        lines.push_back(fmt::format("- {}: {}", finding.Severity, finding.Message));
    if (lines.empty())
        lines.emplace_back("- The independent reviewer returned must-fix without structured findings. Re-check the "
                           "full diff against repository rules.");
    return fmt::format("\nINDEPENDENT REVIEW FINDINGS TO REMEDIATE:\n{}\nAddress every finding, then stop so the "
                       "harness can rebuild, retest, and review again.\n",
        text::join(lines, "\n"));
}

std::string endOfOutput(std::string_view output, std::size_t lines)
{
    auto end = launch::stripANSI(std::string(text::tailLines(output, lines))); // some tools colour it in any case
    if (end.size() <= longestOutput)
        return end;
    auto const dropped = text::firstBytes(end, end.size() - longestOutput);
    return fmt::format("…{}", end.substr(dropped.size()));
}

std::string verificationEvidence(std::string_view kind, runs::buildCheckResult const& result)
{
    if (text::isBlank(result.Cmd))
        return {};
    return fmt::format("{0} COMMAND: {1}\n{0} STATUS: {2}\n{0} OUTPUT:\n{3}", kind, result.Cmd,
        result.OK ? "PASSED" : "FAILED", endOfOutput(result.Output, evidenceLines));
}

} // namespace zelvik::builds
