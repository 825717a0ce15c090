/*
 * Turns a propose_edit call into a result that carries the new text twice, as Markdown and as
 * TipTap JSON, for the user to see as a diff. The definition that the model reads and the check of
 * its arguments share one list of operations, so they can't drift apart. A call is matched by
 * name, then its arguments are checked in turn, and the text is converted last.
 */
#include "wiki/edit_tools.h"

#include "lib/documents/markdown_to_tiptap.h"

#include <algorithm>
#include <fmt/ranges.h>

namespace zelvik::wiki {

namespace {

// Converting and encoding a proposal can take 60 times its size in memory.
constexpr std::size_t maxProposalBytes = 512 << 10;

std::vector<std::string_view> const editProposalOps {
    "replace_selection",
    "spellcheck",
    "insert",
    "replace_document",
};

Result<mcp::mcpResult> toolProposeEdit(json::Object const& arguments)
{
    auto const op = mcp::textArg(arguments, "op");
    if (std::ranges::find(editProposalOps, op) == editProposalOps.end())
        return fail("invalid op: must be one of {}", fmt::join(editProposalOps, ", "));
    auto const content = mcp::textArg(arguments, "content");
    // The op has passed the check by now, so of the three arguments just the explanation may be
    // empty.
    if (content.empty())
        return fail("content is required");
    auto const explanation = mcp::textArg(arguments, "explanation");
    // Checked before the conversion, which is what needs the memory. Markdown and explanation
    // count together: 524288 bytes pass, one more fails.
    if (content.size() + explanation.size() > maxProposalBytes)
        return fail("the edit exceeds the {} byte limit", maxProposalBytes);

    auto result
        = mcp::textResult("Edit proposed. It has been shown to the user as a diff for them to approve or reject; do "
                          "not assume it is applied.");
    // The text above is for the model, and this is the data for the diff. Both forms of the
    // content come from the same string, so they describe the same edit.
    result["_meta"] = json::Object { { "editProposal", true }, { "op", op }, { "explanation", explanation },
        { "contentMarkdown", content }, { "contentJson", MarkdownToTiptapJSON(content) } };
    return result;
}

} // namespace

std::vector<mcp::toolDefinition> EditTools::definitions(Context const&)
{
    // Built at the first call and kept; callers get a copy that they may change.
    static std::vector<mcp::toolDefinition> const editToolDefinitions { mcp::defineTool("propose_edit",
        "Propose an edit to the document the user is currently viewing. The edit is shown to the user as a diff they "
        "approve before it is applied - never assume it has been applied. When the user asks you to change, fix, "
        "rewrite, tighten, or improve the document, call this tool rather than writing the revised text into your "
        "reply: a reply the user has to copy back into the document by hand is not an edit. Provide the new text as "
        "Markdown. For a targeted change to a section when the user has NOT selected text, use op replace_selection "
        "and BEGIN the content with that section's exact heading line (e.g. '## Pre-install') so only that section is "
        "replaced. Reserve replace_document for a full rewrite of the whole document; never use it to change a single "
        "section.",
        {
            { "op", "string", "The edit operation.", true, {}, editProposalOps },
            { "content", "string", "The new/replacement/inserted text as Markdown.", true },
            { "explanation", "string", "A short, user-facing summary of what this edit changes and why." },
        }) };
    return editToolDefinitions;
}

std::optional<Result<mcp::mcpResult>> EditTools::call(
    Context const&, std::string const& name, json::Object const& arguments)
{
    // An empty optional says that the tool isn't of this group. A refused proposal is a Result
    // with an error instead, so the two can be told apart.
    if (name != "propose_edit")
        return std::nullopt;
    return toolProposeEdit(arguments);
}

} // namespace zelvik::wiki
