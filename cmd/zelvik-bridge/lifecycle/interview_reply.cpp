#include "lifecycle/interview_reply.h"

#include "base/text.h"
#include "runs/lifecycle_evidence.h"

#include <algorithm>

namespace zelvik::lifecycle {

namespace {

constexpr std::string_view restatements[] = { "what do you want", "what would you like", "what should the agent",
    "what should the autonomous agent", "what should the coding agent", "what specific change",
    "what specific code change", "what specific feature", "what specific bug fix", "what specific task" };

} // namespace

interviewModelReply parseInterviewReply(std::string_view text, bool forceDone)
{
    if (auto reply = json::decode<interviewModelReply>(runs::extractJSONObject(text))) {
        reply->done |= forceDone;
        return *std::move(reply);
    }
    std::string prose(text::trim(text));
    if (forceDone)
        return { .done = true,
            .spec = std::move(prose),
            .criteria = { "The change described in the spec is implemented and the repo builds and tests pass" } };
    return { .question = prose.empty() ? "Can you describe the desired behaviour in more detail?" : std::move(prose) };
}

bool isGenericTaskRestatement(std::string_view question)
{
    auto const normalized = text::toLower(text::withSingleSpaces(question));
    return std::ranges::any_of(restatements, [&](std::string_view start) { return normalized.starts_with(start); });
}

interviewModelReply ensureCompletedInterviewReply(std::string_view requestedTask, interviewModelReply reply)
{
    reply.done = true;
    reply.question.clear();
    reply.options.clear();
    if (text::isBlank(reply.spec))
        reply.spec = requestedTask;
    if (std::ranges::all_of(reply.criteria, text::isBlank))
        reply.criteria = { "The repository diff implements the requested task.",
            "Relevant automated tests for the affected code pass." };
    return reply;
}

std::vector<runs::acceptanceCriterion> assignCriterionIDs(std::vector<std::string> const& texts)
{
    std::vector<runs::acceptanceCriterion> criteria;
    for (std::size_t i = 0; i < texts.size(); ++i) {
        if (auto const text = text::trim(texts[i]); !text.empty())
            criteria.push_back({ fmt::format("c{}", i + 1), std::string(text) });
    }
    return criteria;
}

} // namespace zelvik::lifecycle
