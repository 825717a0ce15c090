#include "embeddings/local_embeddings.h"

#include "base/crypto.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time_text.h"
#include "embeddings/embedding_vector.h"

#include <algorithm>

namespace zelvik::embeddings {

namespace {

constexpr std::size_t batchSize = 16;
constexpr auto longestRefresh = std::chrono::minutes(30);

// Cut with "..." behind it when there are more characters than `most`.
std::string shortened(std::string_view text, std::size_t most, std::size_t kept)
{
    if (text::firstCharacters(text, most).size() == text.size())
        return std::string(text);
    return std::string(text::firstCharacters(text, kept)) + "...";
}

std::string localEmbeddingHash(std::string_view text)
{
    return crypto::sha256Hex(text);
}

} // namespace

std::string localEmbeddingText(std::string_view title, std::string_view summary, std::string_view bodyText)
{
    std::vector<std::string> parts;
    for (auto const part : { title, summary, bodyText }) {
        if (auto const trimmed = text::trim(part); !trimmed.empty())
            parts.emplace_back(trimmed);
    }
    return shortened(text::join(parts, "\n\n"), 16'000, 15'997);
}

struct LocalEmbeddings::Pending {
    std::int64_t doc = 0;
    std::string text;
    std::string hash;
    std::string snippet;
};

Result<std::size_t> LocalEmbeddings::refreshLocalEmbeddings(Context const& context)
{
    auto const provider = TRY(models_.provider());
    auto const& model = provider->ModelID();
    auto const tenant = config_.snapshot().tenant_id;
    auto const pending = TRY(findChanged(context, tenant, model));

    std::size_t count = 0;
    while (count < pending.size() && !embeddingDisabled_) {
        auto const batch = std::span(pending).subspan(count, std::min(batchSize, pending.size() - count));
        std::vector<std::string> texts;
        for (auto const& document : batch)
            texts.push_back(document.text);
        auto const vectors = TRY(provider->Embed(context, texts));
        if (vectors.size() != batch.size()) {
            return fail("embedding provider returned {} vectors for batch of {}", vectors.size(), batch.size());
        }
        TRY(store(context, tenant, model, batch, vectors));
        count += batch.size();
    }
    return count;
}

Result<std::vector<LocalEmbeddings::Pending>> LocalEmbeddings::findChanged(
    Context const& context, std::uint64_t tenant, std::string const& model) const
{
    auto rows = TRY(within("list local documents for embedding",
        cache_.read(context,
            "SELECT d.id, d.title, COALESCE(d.summary, ''), COALESCE(d.body_text, ''), COALESCE(e.content_hash, '') "
            "FROM docs d LEFT JOIN embeddings e ON e.tenant_id = d.tenant_id AND e.doc_id = d.id "
            "AND e.chunk_index = 0 AND e.model = ? "
            "WHERE d.tenant_id = ? AND d.is_archived = 0 ORDER BY d.updated_at DESC",
            model, tenant)));
    std::vector<Pending> changed;
    while (TRY(rows.next())) {
        auto text = localEmbeddingText(rows.text(1), rows.text(2), rows.text(3));
        if (text.empty())
            continue;
        auto hash = localEmbeddingHash(text);
        if (hash != rows.text(4))
            changed.push_back(
                { rows.integer(0), std::move(text), std::move(hash), shortened(text::trim(rows.text(3)), 360, 357) });
    }
    return changed;
}

Result<> LocalEmbeddings::store(Context const& context, std::uint64_t tenant, std::string const& model,
    std::span<Pending const> documents, std::vector<EmbeddingVector> const& vectors)
{
    auto const now = formatRfc3339(std::chrono::floor<std::chrono::seconds>(clock_.now()));
    return cache_.write(context, [&](sqlite::Connection& connection) -> Result<> {
        for (std::size_t i = 0; i < documents.size(); ++i) {
            auto const& document = documents[i];
            auto const vector = TRY(
                within(fmt::format("encode embedding for document {}", document.doc), encodeLocalVector(vectors[i])));
            TRY(within(fmt::format("store local embedding for document {}", document.doc),
                connection.run(
                    "INSERT INTO embeddings (tenant_id, doc_id, chunk_index, model, dimensions, vector, content_hash, "
                    "chunk_schema_version, text_snippet, created_at) VALUES (?, ?, 0, ?, ?, ?, ?, 0, ?, ?) "
                    "ON CONFLICT (tenant_id, doc_id, chunk_index, model) DO UPDATE SET "
                    "dimensions = excluded.dimensions, vector = excluded.vector, content_hash = excluded.content_hash, "
                    "text_snippet = excluded.text_snippet, created_at = excluded.created_at",
                    tenant, document.doc, model, vectors[i].size(), sqlite::Blob { vector }, document.hash,
                    document.snippet, now)));
        }
        return {};
    });
}

void LocalEmbeddings::scheduleLocalEmbeddingRefresh()
{
    {
        std::lock_guard lock(embeddingRefreshMu_);
        if (std::exchange(embeddingRefreshRunning_, true)) {
            embeddingRefreshPending_ = true;
            return;
        }
    }
    auto const started = tasks_.start("local embeddings", [this](Context const& context) {
        do
            runRefresh(context);
        while (runAgain());
    });
    if (!started) { // the next request tries again
        std::lock_guard lock(embeddingRefreshMu_);
        embeddingRefreshRunning_ = embeddingRefreshPending_ = false;
    }
}

void LocalEmbeddings::runRefresh(Context const& context)
{
    auto const count = refreshLocalEmbeddings(context.withTimeout(longestRefresh));
    if (count && *count > 0)
        log_("indexed {} local document embeddings", *count);
    if (count || context.ended())
        return;
    // That there is nothing to embed with is how most computers are.
    auto const& text = count.error().text();
    if (text.find("no local embedding model") == std::string::npos
        && text.find("local embeddings disabled") == std::string::npos)
        log_("local embeddings: {}", text);
}

bool LocalEmbeddings::runAgain()
{
    std::lock_guard lock(embeddingRefreshMu_);
    embeddingRefreshRunning_ = std::exchange(embeddingRefreshPending_, false);
    return embeddingRefreshRunning_;
}

} // namespace zelvik::embeddings
