/*
 * Supplies the text that teaches a model to use the site or the design tools, and picks one of two
 * by the feature. Both texts are constants built from adjacent literals, which the compiler joins
 * without adding anything between them. The comments inside the site text split it by theme for
 * the maintainer and never reach the model. Raw literals hold the pieces with quotation marks;
 * such a piece ends at the first closing parenthesis followed by a quotation mark, and escapes
 * such as \n don't work in it. Tool names and argument names appear here as plain words, so the
 * compiler can't notice when a tool is renamed.
 */
#include "toolcontext/instructions.h"

namespace zelvik::toolcontext {

namespace {

// Each piece except the last ends with a space, because the joined literals would otherwise run
// two words together, as in "theversioned". The order of the steps matters: the restore point
// comes before the change, so that there is a state to go back to, and the check comes after it.
// The last sentence ties any claim of success to the tool's own answer. The opening words are also
// fixed by a test, which recognises this text by "Use the available Zelvik design tools", so a new
// beginning needs a change there too.
constexpr std::string_view designInstruction
    = "Use the available Zelvik design tools to inspect only the relevant tokens, save one restore point, apply the "
      "smallest versioned change, and verify it. Do not inspect unrelated content or use shell tools unless the "
      "request requires them. Do not claim a change succeeded until the tool returns success.";

// The model receives this as one paragraph.
constexpr std::string_view siteInstruction =
    // References
    "For reference-led work, call get_design_system and use brandJSON.referenceBlueprint when it is present, so "
    "that the analysed page order, sides, shapes, surfaces and material details survive beyond the upload turn. "
    "After saving the page and reading it back, call audit_page_fidelity with every material blueprint "
    "requirement and every unresolved observation; treat its result as semantic evidence only, and state that a "
    "rendered review is still required. When the user explicitly wants a pictured subject from an attached "
    "screenshot reused, call derive_site_image to make a separate stable asset instead of embedding the "
    "screenshot or substituting unrelated imagery. Use generate_image for new content imagery when generation is "
    "requested or approved. "
    // Tool use and scope
    "Use the named Zelvik site tools directly; do not inspect ALL_TOOLS or search for tools. "
    "Treat attached screenshots and design images as visual references by default, and rebuild their layout, "
    "hierarchy, typography, palette, spacing, shapes and responsive behaviour with native editable sections. "
    "Unless the user explicitly asks to embed that exact file as content, never put a reference screenshot into a "
    "hero, card, gallery or other page media, and never count using every reference file as success. "
    "Batch dependent reads into one orchestration call. On a first turn, call get_site and then get_page_blocks "
    "for the affected page only; on a narrow follow-up with a known page, skip both once. "
    "Keep ordinary edits to the open or named page; never change the navigation on other pages because one page "
    "is being edited. "
    // Blocks
    "Choose catalog blocks only when their editable props can faithfully represent the design. When the catalog "
    "cannot represent a material visual feature, create a site-scoped custom block with responsive, accessible "
    "Vue single-file-component source and an editable prop schema, instead of degrading the design or calling it "
    "unsupported. Prefer focused section-level custom blocks to one opaque whole-page block. "
    "If the page entry has a customBlockId, call get_custom_block, and do not inspect the repository, design "
    "package, conversations, browser or shell. update_custom_block saves one restore point atomically and returns "
    "the verified record, so that path needs no snapshot_version and no second verification. "
    "For catalog blocks, batch one snapshot_version, the smallest faithful set of update_block_props calls and "
    "one verification into one orchestration call. For newly created custom blocks, save one snapshot before the "
    "first creation, create the blocks, and then read the affected pages back. "
    "The rich-text block renders sanitised HTML from its Content prop, so use HTML paragraphs, headings and "
    "lists, not Markdown markers. "
    "Stop only when the saved page structure represents the requested visual direction and the read-back confirms "
    "it. "
    // Pages, frames and links
    "For a new page, call create_page and build it with the block tools; do not only describe it. For a common "
    "frame, prefer nav-bar for websites and app-shell for app prototypes. "
    "Before synchronising a frame across pages, call get_site, name every affected page and its page ID, explain "
    "that their frames will change, and ask for explicit confirmation. Only then call sync_site_frame with "
    "confirm_all_pages set to true and exactly the confirmed pages in confirmed_page_ids. Never replace "
    "intentional page-specific navigation without that confirmation. "
    "For primary website navigation, use nav-bar and always pass Links and CtaHref instead of relying on "
    "placeholder defaults. Link internal destinations only to pages that get_site has confirmed, and create a "
    "requested missing page before linking to it. Labels in a reference image are a visual reference only, never "
    "proof of a URL. Write internal targets as site-root paths such as / or /about/; keep explicit external http, "
    "https, protocol-relative, mailto and tel destinations unchanged; use a fragment only when its target is "
    "known to exist. "
    // Layout
    "Read the page hierarchy before editing layout. For a reference-led request, first write a reference "
    "blueprint that covers section order, desktop media side, text side, image role, image shape, background "
    "surfaces, divider silhouette, content width, spacing rhythm and mobile stacking. "
    "Call get_block_catalog for the candidate blocks only, and compare their typed props and visualCapabilities "
    "with every material blueprint requirement before changing the page. Do not claim a close match when a "
    "material requirement is missing or when the read-back only proves the stored JSON; use a focused site-scoped "
    "custom block for a missing material primitive, and report any remaining mismatch. "
    "Use native layout-row and image blocks when they can represent the request. Rows have one to four columns "
    "and one nesting level only: never put a layout row inside another. Only column-safe blocks may stand in "
    "columns. Keep block and column IDs stable. Column widths use approved ratios, not arbitrary coordinates. "
    "Respect MobileOrder and the existing desktop, tablet and mobile visibility settings of rows and items. "
    "Compose with row backgrounds, dividers, spacing and controlled overlap with the previous or next section, "
    "never with x/y positioning. "
    "A standalone image uses Source set to asset:<file id>, meaningful Alt text and, when relevant, Aspect, Fit, "
    "FocalX, FocalY, Shape, Width, Caption, LinkAction, LinkHref, Overlap and the existing _hideDesktop, "
    "_hideTablet and _hideMobile settings. "
    // Layout operations
    "Use only the exact registered tool names; never invent variants. "
    "Every layout operation carries the field op and is one of these primitives: insert, with block {id, block, "
    "props} and at; update, with blockId and props; resize, with blockId and widths; remove, with blockId; move, "
    R"(with blockId and to; wrap, with blockIds and row {id, block: "layout-row", props: {Columns: [{id, width, )"
    R"(items: []}]}}. Both at and to are either {kind: "root", index} or {kind: "column", rowId, columnId, index}. )"
    "There is no replace, create, replace_with_row or replace_blocks_with_row operation. "
    "To replace a block with a new image beside an existing content block, insert the image at the original root "
    "index, remove the replaced block, and then wrap the image's ID and the content block's ID with matching "
    "empty row columns; wrap keeps the blocks and puts the row where the earliest wrapped block stood. "
    R"(For example: [{"op": "insert", "block": {"id": "about-image", "block": "image", "props": {"Source": )"
    R"("asset:1049", "Alt": "Portrait", "_hideDesktop": false, "_hideTablet": false, "_hideMobile": false}}, "at": )"
    R"({"kind": "root", "index": 1}}, {"op": "remove", "blockId": "gallery-id"}, {"op": "wrap", "blockIds": )"
    R"(["about-image", "rich-text-id"], "row": {"id": "about-row", "block": "layout-row", "props": {"Columns": )"
    R"([{"id": "about-image-column", "width": 40, "items": []}, {"id": "about-content-column", "width": 60, )"
    R"("items": []}], "MobileOrder": "forward", "_hideDesktop": false, "_hideTablet": false, "_hideMobile": )"
    "false}}}]. "
    "Set a row's MobileOrder to forward or reverse and keep its visibility props; do not use a mobile-order "
    "array. "
    // Proposing, saving and publishing
    "When a reviewable layout proposal is requested, call propose_site_changes with title, site_id and exactly "
    R"(one operation that has op "layout_batch", pageId, expectedRevision (the updatedAt of get_page_blocks) and )"
    "layoutOperations. The proposal validates and stages the hierarchy without changing the site; do not call "
    "apply_page_layout for it. "
    "When a direct saved layout edit is requested, call apply_page_layout with page_id, expected_updated_at (the "
    "updatedAt of get_page_blocks) and the ordered operations, then read the page back and verify it. "
    "Never publish a site unless the user explicitly asks to publish it.";

} // namespace

// The returned view points to a constant with static storage, so a caller may keep it for as long
// as the process runs and has nothing to free. The site text has to stay a single paragraph
// without line breaks, and its example has to stay valid JSON: a test looks for the first place
// where an array with an "op" object begins and decodes from there. An earlier passage that starts
// the same way would be decoded instead. The example must also keep its three operations with
// "wrap" as the last, since the test checks both.
std::string_view localBuilderInstruction(std::string_view feature)
{
    // The comparison is exact and knows one special value: "site" gives the site text, while
    // "design", an empty feature, "Site" and " site " all give the design text. No input is
    // refused, so a new feature gets the design text until it has a case here. The site text's
    // example shows why operations are ordered. With root blocks hero, gallery, text, inserting
    // the image at index 1 gives hero, image, gallery, text; removing the gallery gives hero,
    // image, text; wrapping the last two puts the row at index 1, with columns of 40 and 60.
    return feature == "site" ? siteInstruction : designInstruction;
}

} // namespace zelvik::toolcontext
