#include "embeddings/semantic_search.h"

#include "api/daemon_client.h"

#include <unordered_set>

namespace zelvik::embeddings {

namespace {

Result<SemanticMatches> askDaemon(Context const& context, ConfigStore const& config, SemanticQuery const& query)
{
    // Any program of the user may search. An assistant that was started by itself has no internal secret.
    auto const response = TRY(api::postToDaemon(context, config,
        { .path = semanticSearchPath,
            .body = { { "text", query.text }, { "space", query.space }, { "limit", query.limit },
                { "documents", json::Array(query.documents.begin(), query.documents.end()) } },
            .withInternalSecret = false,
            .timeout = query.documents.empty() ? searchTimeout + loadingTimeout : searchTimeout }));
    if (response.status != 200)
        return fail("the daemon can't search by meaning (HTTP {})", response.status);
    return json::decode<SemanticMatches>(response.body);
}

} // namespace

bool SemanticSearch::isAvailable(Context const& context, std::uint64_t tenant) const
{
    auto rows = cache_.read(context, "SELECT 1 FROM embeddings WHERE tenant_id = ? LIMIT 1", tenant);
    return rows && rows->next().value_or(false);
}

Result<SemanticMatches> SemanticSearch::find(Context const& context, std::uint64_t tenant, SemanticQuery const& query)
{
    if (source_ == Vectors::OfDaemon)
        return askDaemon(context, config_, query);
    auto matches = compare(context.withTimeout(isServerBusy_() ? busySearchTimeout : searchTimeout), tenant, query);
    if (matches || !matches.error().is(errModelUnavailable) || !query.documents.empty())
        return matches;
    auto const patient = context.withTimeout(loadingTimeout);
    auto const provider = TRY(models_.provider());
    TRY(provider->waitUntilLoaded(patient));
    return compare(patient, tenant, query);
}

Result<SemanticMatches> SemanticSearch::compare(
    Context const& context, std::uint64_t tenant, SemanticQuery const& query)
{
    auto const provider = TRY(models_.provider());
    auto const vectors = TRY(vectors_.read(context, tenant, *provider));
    SemanticMatches matches { provider->ModelID(), {} };
    if (vectors->entries.empty())
        return matches;
    auto const ranking = vectors->localSemanticRows(TRY(provider->embedQuery(context, query.text)), query.space);
    std::unordered_set<std::int64_t> const wanted(query.documents.begin(), query.documents.end());
    for (std::int64_t rank = 0; auto const& [doc, score] : ranking) {
        if (rank < query.limit || wanted.contains(doc))
            matches.rows.push_back({ doc, rank, score });
        ++rank;
    }
    return matches;
}

} // namespace zelvik::embeddings
