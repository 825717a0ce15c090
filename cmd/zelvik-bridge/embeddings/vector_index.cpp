#include "embeddings/vector_index.h"

#include "embeddings/embedding_vector.h"
#include "embeddings/model_file.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <tuple>

namespace zelvik::embeddings {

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

std::shared_ptr<DocumentVector const> DocumentVector::decode(std::string_view bytes, std::int64_t dimensions)
{
    DocumentVector vector;
    if (!decodeLocalVector(bytes, dimensions, vector.numbers))
        return nullptr;
    vector.norm = std::sqrt(dotProduct(vector.numbers, vector.numbers));
    return std::make_shared<DocumentVector const>(std::move(vector));
}

std::vector<localSemanticRow> DocumentVectors::localSemanticRows(std::span<float const> query, std::int64_t space) const
{
    std::vector<double> const numbers(query.begin(), query.end());
    double const norm = std::sqrt(dotProduct(numbers, query));

    std::vector<localSemanticRow> rows;
    rows.reserve(entries.size());
    for (auto const& entry : entries) {
        auto const& vector = *entry.vector;
        if (vector.numbers.size() != query.size() || (space > 0 && entry.space != space))
            continue;
        auto const score = dotProduct(numbers, vector.numbers) / (norm * vector.norm); // NaN if a norm is 0
        if (score >= minScore)
            rows.push_back({ entry.doc, score });
    }
    std::ranges::sort(rows, {}, [](localSemanticRow const& row) { return std::tuple(-row.score, row.doc); });
    return rows;
}

Result<std::shared_ptr<DocumentVectors const>> VectorIndex::read(
    Context const& context, std::uint64_t tenant, localEmbeddingProvider const& model)
{
    std::lock_guard lock(mutex_);
    wasUsed_ = true;
    if (tenant != tenant_ || model.FileID() != file_) {
        release();
        tenant_ = tenant;
        model_ = model.ModelID();
        file_ = model.FileID();
    }
    auto const version = TRY(cache_.version(context));
    if (!current_ || version != version_) {
        TRY(readVectors(context));
        current_ = std::make_shared<DocumentVectors const>(TRY(readDocuments(context)));
        version_ = version;
    }
    return current_;
}

void VectorIndex::releaseIfUnused()
{
    std::lock_guard lock(mutex_);
    if (!std::exchange(wasUsed_, false))
        release();
}

void VectorIndex::release()
{
    lastRow_ = 0;
    vectors_ = {};
    current_ = nullptr;
}

// A replaced vector is a new row, so the rows after the last one are all that is new.
Result<> VectorIndex::readVectors(Context const& context)
{
    auto rows = TRY(cache_.read(context,
        "SELECT id, doc_id, dimensions, vector FROM embeddings NOT INDEXED "
        "WHERE id > ? AND tenant_id = ? AND model = ? AND chunk_index = 0 "
        "AND EXISTS (SELECT 1 FROM sync_state WHERE resource = ? AND last_cursor = ?) ORDER BY id",
        lastRow_, tenant_, model_, modelFileResource(model_), file_));
    while (TRY(rows.next())) {
        vectors_[rows.integer(1)] = DocumentVector::decode(rows.blob(3), rows.integer(2));
        lastRow_ = rows.integer(0);
    }
    return {};
}

Result<DocumentVectors> VectorIndex::readDocuments(Context const& context) const
{
    DocumentVectors documents;
    if (vectors_.empty())
        return documents;
    documents.entries.reserve(vectors_.size());
    // An index has all of this, so that no document's text is read.
    auto rows = TRY(
        cache_.read(context, "SELECT id, doc_space_id FROM docs WHERE tenant_id = ? AND is_archived = 0", tenant_));
    while (TRY(rows.next())) {
        auto const vector = vectors_.find(rows.integer(0));
        if (vector != vectors_.end() && vector->second)
            documents.entries.push_back({ rows.integer(0), rows.integer(1), vector->second });
    }
    return documents;
}

} // namespace zelvik::embeddings
