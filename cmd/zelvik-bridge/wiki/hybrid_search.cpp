#include "wiki/hybrid_search.h"

#include "base/text.h"

#include <algorithm>
#include <limits>
#include <tuple>
#include <unordered_map>

namespace zelvik::wiki {

namespace {

// Of a longer text, such as a letter pasted into a chat, the beginning is searched for. A thousand words take many
// seconds, and more than this doesn't fit every embedding model.
constexpr std::size_t maxTextBytes = 1500;

// Runs a full-text search. A document must have all words of a query, and text like "C++" is invalid FTS5 syntax, so a
// query that fails or finds nothing is repeated with any of its words. What stands in quotes is meant exactly. `query`
// is updated to the one that was used.
template <class Search>
auto searchWithRetry(std::string& query, Search const& search)
{
    auto found = search(query);
    if (found && (!found->empty() || query.contains('"')))
        return found;
    auto words = sanitizeFTSQuery(query);
    if (words.empty() || words == query)
        return found;
    query = std::move(words);
    return search(query);
}

// Nothing tells a reader that last year's price list is archived.
std::vector<docRow> archivedLast(std::vector<docRow> rows)
{
    std::ranges::stable_partition(rows, std::logical_not(), &docRow::isArchived);
    return rows;
}

} // namespace

Result<std::vector<docRow>> HybridSearch::searchLocalHybrid(Context const& context, WikiScope scope,
    std::string_view text, std::int64_t limit, std::optional<std::string> const& question)
{
    if (limit <= 0)
        limit = 10;
    text = text::firstBytes(text::trim(text), maxTextBytes);
    std::string query(text);

    auto const compared = question ? text::firstBytes(text::trim(*question), maxTextBytes) : text;
    if (compared.empty() || !semanticSearch_.isAvailable(context, scope.tenant)) {
        return archivedLast(TRY(searchWithRetry(
            query, [&](std::string const& words) { return wiki_.searchFTS(context, scope, words, limit); })));
    }

    // Both rankings hold more candidates than the result. Titles and snippets are read only for the final rows.
    auto const candidates = std::min(limit, std::numeric_limits<std::int64_t>::max() / 4) * 4;
    auto const matches = TRY(searchWithRetry(
        query, [&](std::string const& words) { return wiki_.rankFTS(context, scope, words, candidates); }));
    auto const similar
        = semanticSearch_.find(context, scope.tenant, { std::string(compared), scope.space, limit, matches })
              .value_or(embeddings::SemanticMatches());

    std::vector<docRow> rows;
    for (auto const& best : fuseLocalRanks(matches, similar.rows, limit)) {
        auto row = best.matches
            ? TRY(wiki_.readMatch(context, scope.tenant, query, best.doc))
            : readSemanticMatch(context, scope.tenant, similar.model, best.doc).value_or(std::nullopt);
        if (row)
            rows.push_back(*std::move(row));
    }
    return archivedLast(std::move(rows));
}

Result<std::optional<docRow>> HybridSearch::readSemanticMatch(
    Context const& context, std::uint64_t tenant, std::string const& model, std::int64_t id)
{
    auto rows = TRY(scanDocs(cache_.read(context,
        "SELECT d.id, d.title, COALESCE(e.text_snippet, ''), d.doc_space_id, d.updated_at, d.is_archived "
        "FROM embeddings e JOIN docs d ON d.id = e.doc_id AND d.tenant_id = e.tenant_id "
        "WHERE e.tenant_id = ? AND e.doc_id = ? AND e.model = ? AND e.chunk_index = 0",
        tenant, id, model)));
    if (rows.empty())
        return std::nullopt;
    return std::move(rows.front());
}

// Reciprocal rank fusion: documents that rank high in both lists come first, and the scores needn't be comparable.
std::vector<ranked> fuseLocalRanks(std::vector<std::int64_t> const& fullText,
    std::vector<embeddings::SemanticMatch> const& semantic, std::int64_t limit)
{
    constexpr double firstRank = 61;
    constexpr double fullTextWeight = 1.25;

    std::unordered_map<std::int64_t, ranked> merged;
    for (double rank = firstRank; auto const doc : fullText)
        merged[doc] = { doc, fullTextWeight / rank++, true };
    for (auto const& row : semantic) {
        auto& entry = merged.try_emplace(row.doc, ranked { row.doc }).first->second;
        entry.score += 1 / (firstRank + static_cast<double>(row.rank));
    }

    std::vector<ranked> best;
    for (auto const& [doc, entry] : merged)
        best.push_back(entry);
    std::ranges::sort(best, {}, [](ranked const& entry) { return std::tuple(-entry.score, entry.doc); });
    if (std::cmp_greater(best.size(), limit))
        best.resize(static_cast<std::size_t>(limit));
    return best;
}

} // namespace zelvik::wiki
