/*
 * Composes the system message that opens each local chat turn and collects the sources to show to
 * the client. assembleMessages drives the rest: it takes the base prompt, builds the grounding
 * unless that is switched off, and folds in the client's system texts. The grounding joins an
 * overview of spaces and recent documents with the hits for the last user message. Each hit yields
 * two records, an excerpt for the model and a route for the client. A failed read becomes an empty
 * value along the way, so no step returns an error.
 */
#include "chat/grounding.h"

#include "base/text.h"
#include "chat/prompts.h"
#include "generation/frames.h"

namespace zelvik::chat {

namespace {

constexpr std::int64_t hitCount = 5;
constexpr std::int64_t recentCount = 5;
constexpr std::size_t leanBudget = 1500;
constexpr std::size_t fullBudget = 6000;
// In characters, while the budgets are in bytes. Five full excerpts take at least 6000 bytes
// before headings and header are added, so the last one is cut even in plain ASCII.
constexpr std::size_t excerptLength = 1200;
constexpr auto searchLimit = std::chrono::seconds(3); // the answer doesn't wait for an embedding model that is loading

} // namespace

std::string Grounding::resolveLocalChatBase() const
{
    auto rows = cache_.read(Context::background(), "SELECT body FROM system_prompt_cache WHERE id = 1");
    // A failed read, a missing row and a blank body all lead to the built-in prompt. A body that
    // isn't blank is used as it is, untrimmed.
    bool const synced = rows && rows->next().value_or(false) && !text::isBlank(rows->text(0));
    return std::string(synced ? rows->text(0) : builtInPrompt);
}

AssembledMessages Grounding::assembleMessages(
    Context const& context, Messages const& messages, bool useTools, bool disableGrounding) const
{
    GroundingFloor floor;
    if (!disableGrounding && !config_.snapshot().disable_grounding)
        floor = buildGroundingFloor(context, lastUserPlainText(messages), useTools);
    auto split = splitSystemMessages(messages);

    auto system = resolveLocalChatBase();
    // The order is fixed: base prompt, tool guide, grounding, client texts. Empty parts are
    // skipped, so they leave no stray blank lines.
    for (auto const part :
        std::initializer_list<std::string_view> { useTools ? toolGuide : "", floor.text, split.systemText }) {
        if (!part.empty())
            system.append("\n\n").append(part);
    }
    split.others.insert(split.others.begin(), oaiMessage { .role = "system", .content = std::move(system) }.raw());
    return { std::move(split.others), std::move(floor.sources) };
}

GroundingFloor Grounding::buildGroundingFloor(Context const& context, std::string_view lastUserText, bool lean) const
{
    auto const tenant = config_.snapshot().tenant_id;
    std::vector<wiki::docRow> hits;
    // A question without plain text skips the search, but the overview below is still built.
    if (auto const query = text::trim(lastUserText); !query.empty()) {
        // The limit covers the search only; the reads that follow run under the turn's own
        // context.
        if (auto found = search_.searchLocalHybrid(context.withTimeout(searchLimit), { tenant }, query, hitCount))
            hits = *std::move(found);
        else
            log_("grounding search failed: {}", found.error().text());
    }

    std::vector<groundDoc> documents;
    std::vector<groundSource> sources;
    for (auto const& hit : hits) {
        documents.push_back({ hit.id, hit.title, lean ? hit.snippet : excerptOf(context, tenant, hit) });
        // Added for every hit, before the budget is applied to the text.
        sources.push_back({ hit.id, hit.title, fmt::format("/documents/{}", hit.id), "wiki search" });
    }
    auto text = buildAmbientContext(context, tenant);
    if (!documents.empty())
        text += buildGroundingSystemContent(documents, lean ? leanBudget : fullBudget);
    // Trimming removes the line breaks at the end, since assembleMessages puts its own blank line
    // between the parts.
    return { std::string(text::trim(text)), std::move(sources) };
}

std::string Grounding::excerptOf(Context const& context, std::uint64_t tenant, wiki::docRow const& hit) const
{
    // A document that can't be read counts as an empty one, which leads to the snippet below. The
    // order of preference is body_text, body, snippet.
    auto const document = queries_.readDoc(context, tenant, hit.id).value_or(wiki::fullDoc());
    auto const& body = document.body_text.empty() ? document.body : document.body_text;
    return body.empty() ? hit.snippet : text::ellipsize(body, excerptLength);
}

std::string Grounding::buildAmbientContext(Context const& context, std::uint64_t tenant) const
{
    std::vector<std::string> spaces;
    for (auto const& space : queries_.listSpaces(context, tenant).value_or(std::vector<wiki::spaceRow>()))
        spaces.push_back(fmt::format("{} (id {})", space.name, space.id));
    auto const recent = queries_.listRecent(context, { tenant }, recentCount).value_or(std::vector<wiki::docRow>());
    // Without this an empty wiki would still get the heading line.
    if (spaces.empty() && recent.empty())
        return {};

    std::string overview = "The user's wiki at a glance:\n";
    if (!spaces.empty())
        overview += fmt::format("Spaces: {}.\n", text::join(spaces, ", "));
    if (!recent.empty())
        overview += "Most recently updated documents:\n";
    for (auto const& document : recent)
        overview += fmt::format("- [{}](/documents/{})\n", document.title, document.id);
    return overview + "\n";
}

std::string buildGroundingSystemContent(std::vector<groundDoc> const& documents, std::size_t budget)
{
    std::string content(searchHitsHeader);
    for (auto const& [id, title, excerpt] : documents) {
        auto const section = fmt::format("\n## {} (/documents/{})\n{}\n", title, id, excerpt);
        // The header counts but is never cut. With a budget of 100 and a header of 190 bytes,
        // min() makes the remainder 100 - 100 = 0 instead of letting the unsigned subtraction wrap
        // around.
        if (content.size() + section.size() > budget)
            return content + text::ellipsize(section, budget - std::min(budget, content.size()));
        content += section;
    }
    return content;
}

std::string groundingSourcesFrame(std::vector<groundSource> const& sources)
{
    if (sources.empty())
        return {};
    return http::sseFrame(generation::groundingEvent, fmt::format(R"({{"sources":{}}})", json::encode(sources)));
}

} // namespace zelvik::chat
