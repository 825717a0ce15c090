/*
 * Picks the attached images that a site's design should follow. managedVisualReferenceFileIDs
 * first lets siteDesignReferenceInput judge the wording of the input, and then gathers the numeric
 * ids of the image attachments. A request to put an image onto the page overrides words that
 * suggest a reference.
 */
#include "toolcontext/visual_references.h"

#include "base/text.h"
#include "toolcontext/tool_context.h"

#include <algorithm>

namespace zelvik::toolcontext {

namespace {

bool siteExplicitImagePlacement(std::string_view lowerCaseText)
{
    return text::containsAny(lowerCaseText,
        { "embed the attached", "place the attached", "show the attached image", "use the attached image as",
            "use this image as", "use the reference image as" });
}

} // namespace

bool siteDesignReferenceInput(std::string_view input)
{
    // Both phrase lists are in lower case, so the input must be too.
    auto const text = text::toLowerUnicode(input);
    // The site's page puts this in front of its list of images.
    auto const ownWords
        = std::string_view(text).substr(0, text.find("\n\nattached visual references for design analysis:"));
    // Placement phrases count only in the user's own words, so a file name in the list cannot
    // trigger them. The reference words are sought in the whole text, where the list's heading
    // alone supplies "reference".
    return !siteExplicitImagePlacement(ownWords)
        && text::containsAny(
            text, { "reference", "based on", "look like", "match this", "design image", "screenshot", "style this" });
}

std::vector<std::uint64_t> managedVisualReferenceFileIDs(airuntimeprotocol::ExecutionRequest const& request)
{
    std::vector<std::uint64_t> ids;
    if (request.ResourceType != "site" || !siteDesignReferenceInput(request.Input))
        return ids;
    for (auto const& attachment : request.Attachments) {
        // " file-7 " becomes 7. The prefix is removed once, so "file-file-5" leaves "file-5",
        // which parses to 0 and is dropped.
        auto reference = text::trim(attachment.ID);
        if (reference.starts_with("file-"))
            reference.remove_prefix(5);
        auto const id = attachment.Kind == "image" ? parseLocalToolID(reference) : 0;
        if (id != 0 && std::ranges::find(ids, id) == ids.end())
            ids.push_back(id);
    }
    return ids;
}

} // namespace zelvik::toolcontext
