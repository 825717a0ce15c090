/*
 * Asks a model which acceptance criteria a diff meets and turns the reply into one result per
 * criterion. judgeCriteria() settles process criteria itself, sends the others to the model
 * through judgeInput(), and has parseJudgeReply() match the verdicts to them by ID. Doubt counts
 * against the build: a missing or unreadable verdict leaves its criterion unmet.
 */
#include "lifecycle/judge.h"

#include "base/text.h"
#include "lifecycle/judge_prompt.h"
#include "lifecycle/review_context.h"

namespace zelvik::lifecycle {

namespace {

using runs::acceptanceCriterion;
using runs::criterionResult;

struct JudgeReply {
    struct Result {
        std::string id;
        std::string status;
        std::string reason;

        static constexpr auto fields = json::fields(json::field("id", &Result::id),
            json::field("status", &Result::status), json::field("reason", &Result::reason));
    };
    std::vector<Result> results;

    static constexpr auto fields = json::fields(json::field("results", &JudgeReply::results));
};

std::string judgeInput(std::string_view spec, std::vector<acceptanceCriterion> const& criteria, std::string_view diff,
    std::string_view verification)
{
    auto input = promptSection("SPEC:", spec, { unlimited, 32'000 }) + "\nACCEPTANCE CRITERIA:\n";
    for (auto const& criterion : criteria)
        input += fmt::format("{}: {}\n", criterion.ID, criterion.Text);
    // The first limit counts lines and keeps the last ones: of 401 diff lines, the request holds
    // +2 to +401. The second bounds the size, so that a few very long lines cannot swell the
    // request.
    input += "\n" + promptSection("GIT DIFF:", diff, { 400, 32'000 });
    input += "\n" + promptSection("TEST OUTPUT:", verification, { 80, 16'000 });
    return input;
}

} // namespace

judgeResult judgeCriteria(Context const& context, completions::Completions& completions, runs::codeAgentRun& run,
    std::string_view spec, std::vector<acceptanceCriterion> const& criteria, std::string_view diff,
    std::string_view verification)
{
    std::vector<criterionResult> results;
    std::vector<acceptanceCriterion> judged;
    for (auto const& criterion : criteria) {
        if (runs::isProcessCriterion(criterion.Text)) {
            results.push_back(
                { criterion.ID, criterion.Text, "met", "handled automatically by the orchestrator after the build" });
        } else {
            // Stays in place if no model answers; otherwise the loop at the end replaces it.
            results.push_back({ criterion.ID, criterion.Text, "unmet", "judge unavailable: model error" });
            judged.push_back(criterion);
        }
    }
    if (judged.empty())
        return { results };

    auto const record = run.record();
    auto const stage = completions.run(context,
        { .role = "judge",
            .conversationID = record.ConversationID,
            .delegation = run.parameters().lifecycleProfile,
            .folder = record.runDir(),
            .fallbackTool = record.Planner,
            .fallbackModel = record.PlannerModel,
            .instructions = std::string(judgePrompt),
            .input = judgeInput(spec, judged, diff, verification),
            .schema = std::string(judgeResponseSchema) });
    // Recorded before the check for failure, so that a failed attempt leaves evidence too.
    run.recordLifecycleEvidence(stage.evidence);
    // An answer in the wrong form may still hold usable verdicts, so it goes to the parser and is
    // not reported as a failure.
    if (!stage.answer && stage.malformedAnswer.empty())
        return { results, stage.couldNot("judge the changes") };

    auto verdicts = parseJudgeReply(stage.answer.value_or(stage.malformedAnswer), judged);
    auto verdict = verdicts.begin();
    // Relies on verdicts holding one entry per judged criterion, in order, and on just those being
    // unmet here. If c2 of c1, c2 and c3 is a process criterion, the first verdict goes to c1 and
    // the second to c3.
    for (auto& result : results) {
        if (result.Status == "unmet")
            result = std::move(*verdict++);
    }
    return { results };
}

std::vector<criterionResult> parseJudgeReply(std::string_view text, std::vector<acceptanceCriterion> const& criteria)
{
    std::map<std::string, JudgeReply::Result> verdicts;
    // Text that does not decode gives an empty list. For a repeated ID the last verdict wins.
    for (auto& verdict : json::decode<JudgeReply>(runs::extractJSONObject(text)).value_or(JudgeReply()).results)
        verdicts[verdict.id] = verdict;

    std::vector<criterionResult> results;
    for (auto const& criterion : criteria) {
        auto const found = verdicts.find(criterion.ID);
        if (found == verdicts.end()) {
            results.push_back({ criterion.ID, criterion.Text, "unmet", "no verdict returned" });
            continue;
        }
        // " MET " counts as met, "partially met" does not.
        bool const met = text::equalsIgnoringCase(text::trim(found->second.status), "met");
        results.push_back(
            { criterion.ID, criterion.Text, met ? "met" : "unmet", std::string(text::trim(found->second.reason)) });
    }
    return results;
}

} // namespace zelvik::lifecycle
