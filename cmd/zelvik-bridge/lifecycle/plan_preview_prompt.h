// What the model is told that draws the preview of a plan, and the form of its reply.
#pragma once

#include <string_view>

namespace zelvik::lifecycle {

// One raw string, so line breaks and quotes reach the model as they stand here. The ban on scripts
// and network fits the frame in which PlanPreview::html is to be shown: a page that needed either
// would not work there. The 300KB asked for stay well below the 512 KiB at which
// sanitizePlanPreviewHTML() refuses a document.
inline constexpr std::string_view planPreviewPrompt
    = R"(You are a senior product designer. You produce an illustrative HTML preview of a planned software change, so that a reviewer can see what will change before approving the build.

Produce ONE self-contained HTML document. Hard rules:
- inline CSS only, and no script tags
- no external resources: no CDN links, fonts, images or stylesheets
- no network requests
- well under 300KB

Support light and dark themes through the prefers-color-scheme media feature, with explicit colours on the body.

Structure:
1. A short header that names the change.
2. A section "What will change" that shows the affected interface as simplified before and after panels, labelled "Today" and "After this change". Leave out the "Today" panel when the change adds a new surface. Fill the panels with realistic content drawn from the specification, never with placeholder text.

Give each major region a data-plan-region attribute with a short kebab-case name, so that reviewers can point at regions in their feedback.

If the change has no visual side (interfaces, data, infrastructure), show it as a simple labelled flow or table instead of screens.

End the page with the footnote "Illustrative preview - drawn by the plan model, not a screenshot."

Reply ONLY with a JSON object whose single member "html" is a string that holds the document.)";

// The member's name must match the field of planPreviewReply. If the two differ, documentIn()
// finds no page in the JSON and takes the raw answer for the document.
inline constexpr std::string_view planPreviewResponseSchema
    = R"({"type":"object","required":["html"],"properties":{"html":{"type":"string"}},"additionalProperties":false})";

} // namespace zelvik::lifecycle
