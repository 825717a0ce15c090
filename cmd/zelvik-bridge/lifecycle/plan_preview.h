// Draws an HTML page that shows the user what a planned change will look like.
#pragma once

#include "lifecycle/interview.h"

namespace zelvik::lifecycle {

struct PlanPreview {
    std::string html;   // untrusted: show it only in a frame without scripts and network
    std::string reason; // why there is no page
};

PlanPreview authorPlanPreview(Context const&, completions::Completions&, PlanningContext const&, std::string_view spec,
    std::vector<runs::acceptanceCriterion> const&);

std::string buildPlanPreviewUserPrompt(std::string_view spec, std::vector<runs::acceptanceCriterion> const&);

// Removes the code fence that models like to put around a document. Fails if there is no document or if it is larger
// than 512 KiB. The markup itself stays as it is.
Result<std::string> sanitizePlanPreviewHTML(std::string_view document);

} // namespace zelvik::lifecycle
