/*
 * Has a model draw an HTML page for a planned change and returns either the page or the reason why
 * there is none. authorPlanPreview() builds the prompt from the spec and the criteria, runs the
 * design stage, and passes the answer through documentIn() to sanitizePlanPreviewHTML(). A failed
 * stage and an unusable document both end up as text in reason, so the caller has no error to
 * handle.
 */
#include "lifecycle/plan_preview.h"

#include "base/text.h"
#include "lifecycle/plan_preview_prompt.h"

namespace zelvik::lifecycle {

namespace {

constexpr std::size_t maxPreviewBytes = 512 << 10;
constexpr std::string_view fence = "```";

struct planPreviewReply {
    std::string HTML;

    static constexpr auto fields = json::fields(json::field("html", &planPreviewReply::HTML));
};

// Names the step that stopped the stage; the error's own text follows it in the reason.
// Completion, like a value without a case, gets the general wording below the switch.
std::string_view failedStep(completions::StageStep step)
{
    switch (step) {
    case completions::StageStep::Profile:
        return "design profile unavailable";
    case completions::StageStep::Skills:
        return "design profile skills unavailable";
    case completions::StageStep::Selection:
        return "no runtime available for the design profile";
    case completions::StageStep::Completion:
        break;
    }
    return "preview authoring failed";
}

Result<std::string> documentIn(std::string_view answer)
{
    auto const reply = json::decode<planPreviewReply>(runs::extractJSONObject(answer));
    // Without a usable "html" member the whole answer is taken as the document, so bare or fenced
    // HTML works too. {"html":" "} also goes this way and then fails for want of a '<'.
    return sanitizePlanPreviewHTML(reply && !text::isBlank(reply->HTML) ? reply->HTML : answer);
}

} // namespace

PlanPreview authorPlanPreview(Context const& context, completions::Completions& completions,
    PlanningContext const& planning, std::string_view spec, std::vector<runs::acceptanceCriterion> const& criteria)
{
    auto const stage = completions.run(context,
        { .role = "design",
            .conversationID = planning.conversationID,
            .delegation = planning.delegation,
            .folder = planning.folder,
            .sharesFolder = true,
            .fallbackTool = planning.planner,
            .fallbackModel = planning.plannerModel,
            .instructions = std::string(planPreviewPrompt),
            .input = buildPlanPreviewUserPrompt(spec, criteria),
            .schema = std::string(planPreviewResponseSchema) });
    if (!stage.answer)
        return { .reason = fmt::format("{}: {}", failedStep(stage.step), stage.answer.error().text()) };
    auto document = documentIn(*stage.answer);
    if (!document)
        return { .reason = document.error().text() };
    return { .html = *std::move(document) };
}

std::string buildPlanPreviewUserPrompt(std::string_view spec, std::vector<runs::acceptanceCriterion> const& criteria)
{
    auto prompt = fmt::format("Planned change (approved spec draft):\n{}", text::trim(spec));
    // The heading is left out with an empty list. Each criterion ends its own line, so the line
    // break before the closing request makes a blank line after the list.
    if (!criteria.empty())
        prompt += "\n\nAcceptance criteria:\n";
    for (auto const& criterion : criteria)
        prompt += fmt::format("- {}\n", criterion.Text);
    return prompt + "\nProduce the illustrative HTML preview document now.";
}

Result<std::string> sanitizePlanPreviewHTML(std::string_view document)
{
    document = text::trim(document);
    // For "```html\n<p>x</p>\n```" this drops the first line with its language tag, then the
    // closing fence, and leaves "<p>x</p>".
    if (document.starts_with(fence)) {
        if (auto const lineBreak = document.find('\n'); lineBreak != std::string_view::npos)
            document.remove_prefix(lineBreak + 1);
        document = text::trim(document);
        if (document.ends_with(fence))
            document.remove_suffix(fence.size());
        document = text::trim(document);
    }
    if (document.empty())
        return fail("preview model returned an empty document");
    if (!document.contains('<'))
        return fail("preview model returned no markup");
    // Measured after the fence and outer blanks are gone. Exactly 524,288 bytes still pass.
    if (document.size() > maxPreviewBytes)
        return fail("preview document is {} bytes, above the {} byte cap", document.size(), maxPreviewBytes);
    return std::string(document);
}

} // namespace zelvik::lifecycle
