#include "embeddings/local_embeddings.h"

#include "base/crypto.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time_text.h"
#include "embeddings/embedding_vector.h"

#include <algorithm>

namespace zelvik::embeddings {

namespace {

constexpr std::size_t documentsPerTransaction = 16;
constexpr std::size_t minimumTextBytes = 256; // fits every model, so a shorter text is not halved
constexpr auto refreshTimeout = std::chrono::minutes(30);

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
    return text::ellipsize(text::join(parts, "\n\n"), 16'000);
}

struct LocalEmbeddings::Pending {
    std::int64_t doc = 0;
    std::string text;
    std::string hash;
    std::string snippet;
    std::string vector; // encoded; empty until it is computed
};

Result<std::size_t> LocalEmbeddings::refreshLocalEmbeddings(Context const& context)
{
    auto const provider = TRY(models_.provider());
    auto const& model = provider->ModelID();
    auto const tenant = config_.snapshot().tenant_id;
    auto pending = TRY(findChanged(context, tenant, model));

    std::size_t stored = 0, skipped = 0;
    std::string lastFailure;
    std::vector<Pending> unsaved;
    auto const save = [&]() -> Result<> {
        // Also after a cancellation, because a slow computer has spent minutes on them.
        TRY(store(Context::background(), tenant, model, unsaved));
        stored += unsaved.size();
        unsaved.clear();
        return {};
    };
    for (auto& document : pending) {
        if (embeddingDisabled_)
            break;
        if (auto vector = embed(context, *provider, document)) {
            document.vector = *std::move(vector);
            unsaved.push_back(std::move(document));
            if (unsaved.size() == documentsPerTransaction)
                TRY(save());
        } else if (embeddingDisabled_) {
            break; // disabling stops the server in the middle of a request
        } else if (context.ended() || vector.error().is(errModelUnavailable)) {
            TRY(save());
            return fail(vector.error());
        } else {
            ++skipped;
            lastFailure = fmt::format("document {}: {}", document.doc, vector.error().text());
        }
    }
    TRY(save());
    if (skipped > 0)
        log_("local embeddings: skipped {} document(s), the last was {}", skipped, lastFailure);
    return stored;
}

// Returns the encoded vector. A text that is too long for the model is halved until it fits. Each request has one text,
// so that the query of a search waits for no more than that.
Result<std::string> LocalEmbeddings::embed(
    Context const& context, localEmbeddingProvider& provider, Pending const& document) const
{
    std::vector texts { document.text };
    auto vectors = provider.Embed(context, texts);
    while (!vectors && vectors.error().is(errTextTooLong) && texts.front().size() > minimumTextBytes
        && !embeddingDisabled_) {
        texts.front().resize(text::firstBytes(texts.front(), texts.front().size() / 2).size());
        vectors = provider.Embed(context, texts);
    }
    if (!vectors)
        return fail(vectors.error());
    if (vectors->size() != 1)
        return fail("embedding provider returned {} vectors for one text", vectors->size());
    return within("encode embedding", encodeLocalVector(vectors->front()));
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
                { rows.integer(0), std::move(text), std::move(hash), text::ellipsize(text::trim(rows.text(3)), 360) });
    }
    return changed;
}

Result<> LocalEmbeddings::store(
    Context const& context, std::uint64_t tenant, std::string const& model, std::span<Pending const> documents)
{
    auto const now = formatRfc3339(std::chrono::floor<std::chrono::seconds>(clock_.now()));
    return cache_.write(context, [&](sqlite::Connection& connection) -> Result<> {
        for (auto const& document : documents) {
            TRY(within(fmt::format("store local embedding for document {}", document.doc),
                connection.run(
                    "INSERT INTO embeddings (tenant_id, doc_id, chunk_index, model, dimensions, vector, content_hash, "
                    "chunk_schema_version, text_snippet, created_at) VALUES (?, ?, 0, ?, ?, ?, ?, 0, ?, ?) "
                    "ON CONFLICT (tenant_id, doc_id, chunk_index, model) DO UPDATE SET "
                    "dimensions = excluded.dimensions, vector = excluded.vector, content_hash = excluded.content_hash, "
                    "text_snippet = excluded.text_snippet, created_at = excluded.created_at",
                    tenant, document.doc, model, document.vector.size() / sizeof(float),
                    sqlite::Blob { document.vector }, document.hash, document.snippet, now)));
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
    auto const count = refreshLocalEmbeddings(context.withTimeout(refreshTimeout));
    if (count && *count > 0)
        log_("indexed {} local document embeddings", *count);
    if (count || context.ended())
        return;
    // Having no model is normal and not worth a log line.
    if (!count.error().is(errNoEmbeddingModel) && !count.error().is(errEmbeddingsDisabled))
        log_("local embeddings: {}", count.error().text());
}

bool LocalEmbeddings::runAgain()
{
    std::lock_guard lock(embeddingRefreshMu_);
    embeddingRefreshRunning_ = std::exchange(embeddingRefreshPending_, false);
    return embeddingRefreshRunning_;
}

} // namespace zelvik::embeddings
