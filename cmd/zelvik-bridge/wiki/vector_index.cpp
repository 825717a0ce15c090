#include "wiki/vector_index.h"

#include "embeddings/embedding_vector.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <tuple>

namespace zelvik::wiki {

namespace {

constexpr double minScore = 0.2;

// Accumulates in doubles, in several independent sums so that the additions can run in parallel.
template <class Numbers>
double dotProduct(Numbers const& a, std::span<float const> b)
{
    constexpr std::size_t lanes = 4; // lets the compiler vectorise the loop
    std::array<double, lanes> even {}, odd {};
    std::size_t i = 0;
    for (; i + 2 * lanes <= b.size(); i += 2 * lanes) {
        for (std::size_t lane = 0; lane < lanes; ++lane) {
            even[lane] += double(a[i + lane]) * double(b[i + lane]);
            odd[lane] += double(a[i + lanes + lane]) * double(b[i + lanes + lane]);
        }
    }
    double sum = 0;
    for (; i < b.size(); ++i)
        sum += double(a[i]) * double(b[i]);
    for (std::size_t lane = 0; lane < lanes; ++lane)
        sum += even[lane] + odd[lane];
    return sum;
}

} // namespace

void DocumentVectors::add(std::int64_t doc, std::string_view bytes, std::int64_t dimensions)
{
    auto const start = numbers_.size();
    if (!embeddings::decodeLocalVector(bytes, dimensions, numbers_))
        return;
    auto const vector = std::span(numbers_).subspan(start);
    entries_.push_back({ doc, start, vector.size(), std::sqrt(dotProduct(vector, vector)) });
}

std::vector<localSemanticRow> DocumentVectors::localSemanticRows(std::span<float const> query) const
{
    std::vector<double> const numbers(query.begin(), query.end());
    double const norm = std::sqrt(dotProduct(numbers, query));
    auto const cosineSimilarity = [&](Entry const& entry) {
        auto const vector = std::span(numbers_).subspan(entry.start, entry.dimensions);
        return dotProduct(numbers, vector) / (norm * entry.norm); // NaN if a norm is 0
    };

    std::vector<localSemanticRow> rows;
    rows.reserve(entries_.size());
    for (auto const& entry : entries_) {
        if (entry.dimensions != query.size())
            continue;
        if (auto const score = cosineSimilarity(entry); score >= minScore)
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
        if (cached_.vectors && cached_.version == version && cached_.scope == scope && cached_.model == model)
            return cached_.vectors;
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
    while (TRY(rows.next()))
        read->add(rows.integer(0), rows.blob(2), rows.integer(1));
    std::lock_guard lock(mutex_);
    cached_ = { version, scope, model, read };
    return read;
}

} // namespace zelvik::wiki
