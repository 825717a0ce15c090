#include "wiki/vector_index.h"

#include "wiki/embedding_vector.h"

#include <algorithm>
#include <tuple>

namespace zelvik {

namespace {

constexpr double leastScore = 0.2;

} // namespace

std::vector<localSemanticRow> DocumentVectors::localSemanticRows(std::span<float const> query) const
{
    std::vector<localSemanticRow> rows;
    for (auto const& entry : entries_) {
        auto const score = cosineSimilarity(query, std::span(numbers_).subspan(entry.start, entry.dimensions));
        if (score >= leastScore)
            rows.push_back({ entry.doc, score });
    }
    std::ranges::sort(rows, {}, [](localSemanticRow const& row) { return std::tuple(-row.score, row.doc); });
    return rows;
}

Result<std::shared_ptr<DocumentVectors const>> VectorIndex::read(
    Context const& context, WikiScope scope, std::string const& model)
{
    auto const version = TRY(cache_.version(context));
    {
        std::lock_guard lock(mutex_);
        if (kept_.vectors && kept_.version == version && kept_.scope == scope && kept_.model == model)
            return kept_.vectors;
    }

    std::string sql = "SELECT d.id, e.dimensions, e.vector FROM embeddings e "
                      "JOIN docs d ON d.id = e.doc_id AND d.tenant_id = e.tenant_id "
                      "WHERE e.tenant_id = ? AND e.model = ? AND e.chunk_index = 0 AND d.is_archived = 0";
    std::vector<sqlite::Argument> arguments { sqlite::argument(scope.tenant), sqlite::argument(model) };
    if (scope.space > 0) {
        sql += " AND d.doc_space_id = ?";
        arguments.push_back(scope.space);
    }
    auto rows = TRY(cache_.readWith(context, sql, arguments));
    auto const read = std::make_shared<DocumentVectors>();
    while (TRY(rows.next())) {
        DocumentVectors::Entry entry { .doc = rows.integer(0), .start = read->numbers_.size() };
        if (!decodeLocalVector(rows.blob(2), rows.integer(1), read->numbers_))
            continue;
        entry.dimensions = read->numbers_.size() - entry.start;
        read->entries_.push_back(entry);
    }
    std::lock_guard lock(mutex_);
    kept_ = { version, scope, model, read };
    return read;
}

} // namespace zelvik
