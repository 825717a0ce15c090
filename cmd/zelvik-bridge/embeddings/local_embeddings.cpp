#include "embeddings/local_embeddings.h"

#include "base/crypto.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time_text.h"
#include "embeddings/embedding_vector.h"
#include "embeddings/model_file.h"
#include "platform/program.h"

#include <algorithm>
#include <optional>

namespace zelvik::embeddings {

namespace {

constexpr std::size_t documentsPerTransaction = 16;
constexpr std::size_t bytesPerRequest = 16'000; // like one long document, as the query of a search waits for that
constexpr std::size_t minimumTextBytes = 256;   // fits every model, so a shorter text is not halved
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

struct LocalEmbeddings::Target {
    std::uint64_t tenant = 0;
    std::string model;
    std::string file;

    // Returns the documents that need a new vector, and marks the others.
    Result<std::vector<Pending>> check(sqlite::Connection&, std::span<std::int64_t const> documents) const;
};

Result<std::size_t> LocalEmbeddings::refreshLocalEmbeddings(Context const& context)
{
    auto const provider = TRY(models_.provider());
    auto const settings = config_.snapshot();
    Target const target { settings.tenant_id, provider->ModelID(), provider->FileID() };
    auto const isOutdated = [&] { // the next refresh is for the account and the model that were chosen since
        auto const now = config_.snapshot();
        return embeddingDisabled_ || now.tenant_id != settings.tenant_id
            || now.embedding_model != settings.embedding_model;
    };
    TRY(useVectorsOfFile(context, cache_, *provider));
    auto const unchecked = TRY(within("list local documents for embedding", listUnchecked(context, target)));

    std::size_t stored = 0, skipped = 0;
    std::string lastFailure;
    for (std::span rest(unchecked); !rest.empty() && !isOutdated();) {
        auto const documents = rest.first(std::min(documentsPerTransaction, rest.size()));
        rest = rest.subspan(documents.size());
        auto changed = TRY(findChanged(context, target, documents));
        std::optional<Error> failure;
        std::size_t alone = 0; // how many are sent one by one, to find out which one a request has failed on
        for (std::span pending(changed); !pending.empty() && !isOutdated();) {
            auto const sent = pending.first(alone > 0 ? 1 : countForOneRequest(pending));
            auto const embedded = embed(context, *provider, sent);
            if (!embedded && isOutdated())
                break; // disabling stops the server in the middle of a request
            if (!embedded && (context.ended() || embedded.error().is(errModelUnavailable))) {
                failure = embedded.error();
                break;
            }
            if (!embedded && sent.size() > 1) {
                alone = sent.size();
                continue;
            }
            if (!embedded) {
                ++skipped;
                lastFailure = fmt::format("document {}: {}", sent.front().doc, embedded.error().text());
            }
            pending = pending.subspan(sent.size());
            alone -= std::min<std::size_t>(alone, 1);
        }
        std::erase_if(changed, [](Pending const& document) { return document.vector.empty(); });
        // Also after a cancellation, because a slow computer has spent minutes on them.
        TRY(store(Context::background(), target, changed));
        stored += changed.size();
        if (failure)
            return fail(*failure);
    }
    if (skipped > 0)
        log_("local embeddings: skipped {} document(s), the last was {}", skipped, lastFailure);
    return stored;
}

std::size_t LocalEmbeddings::countForOneRequest(std::span<Pending const> documents)
{
    std::size_t bytes = 0;
    auto const tooMany = std::ranges::find_if(
        documents, [&](Pending const& document) { return (bytes += document.text.size()) > bytesPerRequest; });
    return std::max<std::size_t>(1, static_cast<std::size_t>(tooMany - documents.begin()));
}

// Sets their vectors. A single text that is too long for the model is halved until it fits.
Result<> LocalEmbeddings::embed(Context const& context, localEmbeddingProvider& provider, std::span<Pending> documents)
{
    isComputing_ = true;
    std::vector<std::string> texts;
    std::ranges::transform(documents, std::back_inserter(texts), &Pending::text);
    auto vectors = provider.Embed(context, texts);
    while (!vectors && vectors.error().is(errTextTooLong) && texts.size() == 1
        && texts.front().size() > minimumTextBytes && !embeddingDisabled_) {
        texts.front().resize(text::firstBytes(texts.front(), texts.front().size() / 2).size());
        vectors = provider.Embed(context, texts);
    }
    if (!vectors)
        return fail(vectors.error());
    if (vectors->size() != texts.size())
        return fail("embedding provider returned {} vectors for batch of {}", vectors->size(), texts.size());
    for (std::size_t i = 0; i < texts.size(); ++i)
        documents[i].vector = TRY(within("encode embedding", encodeLocalVector((*vectors)[i])));
    return {};
}

// Newest first. Only indexes are read for this.
Result<std::vector<std::int64_t>> LocalEmbeddings::listUnchecked(Context const& context, Target const& target) const
{
    auto rows = TRY(cache_.read(context,
        "SELECT id FROM docs WHERE tenant_id = ? "
        "AND NOT EXISTS (SELECT 1 FROM embedded_docs WHERE doc_id = docs.id AND model = ?) ORDER BY updated_at DESC",
        target.tenant, target.file));
    std::vector<std::int64_t> documents;
    while (TRY(rows.next()))
        documents.push_back(rows.integer(0));
    return documents;
}

Result<std::vector<LocalEmbeddings::Pending>> LocalEmbeddings::findChanged(
    Context const& context, Target const& target, std::span<std::int64_t const> documents)
{
    std::vector<Pending> changed;
    auto const checked = cache_.write(context, [&](sqlite::Connection& connection) -> Result<> {
        changed = TRY(target.check(connection, documents));
        return {};
    });
    if (!checked)
        return fail(checked.error());
    return changed;
}

Result<std::vector<LocalEmbeddings::Pending>> LocalEmbeddings::Target::check(
    sqlite::Connection& connection, std::span<std::int64_t const> documents) const
{
    std::vector<Pending> changed;
    for (auto const doc : documents) {
        auto rows = TRY(connection.query(
            "SELECT d.title, COALESCE(d.summary, ''), COALESCE(d.body_text, ''), COALESCE(e.content_hash, ''), "
            "d.is_archived FROM docs d LEFT JOIN embeddings e ON e.tenant_id = d.tenant_id AND e.doc_id = d.id "
            "AND e.chunk_index = 0 AND e.model = ? WHERE d.id = ? AND d.tenant_id = ?",
            model, doc, tenant));
        if (!TRY(rows.next()))
            continue;
        bool const isArchived = rows.integer(4) != 0;
        auto text = isArchived ? std::string() : localEmbeddingText(rows.text(0), rows.text(1), rows.text(2));
        auto hash = localEmbeddingHash(text);
        if (text.empty() || hash == rows.text(3))
            TRY(connection.run("INSERT OR IGNORE INTO embedded_docs (doc_id, model) VALUES (?, ?)", doc, file));
        else
            changed.push_back(
                { doc, std::move(text), std::move(hash), text::ellipsize(text::trim(rows.text(2)), 360), {} });
    }
    return changed;
}

Result<> LocalEmbeddings::store(Context const& context, Target const& target, std::span<Pending const> documents)
{
    if (documents.empty())
        return {};
    auto const now = formatRfc3339(std::chrono::floor<std::chrono::seconds>(clock_.now()));
    return cache_.write(context, [&](sqlite::Connection& connection) -> Result<> {
        std::vector<std::int64_t> stored;
        for (auto const& document : documents) {
            // Each vector is a new row, also a replaced one: VectorIndex finds it by that.
            TRY(within(fmt::format("store local embedding for document {}", document.doc),
                connection.run("INSERT OR REPLACE INTO embeddings (tenant_id, doc_id, chunk_index, model, dimensions, "
                               "vector, content_hash, chunk_schema_version, text_snippet, created_at) "
                               "VALUES (?, ?, 0, ?, ?, ?, ?, 0, ?, ?)",
                    target.tenant, document.doc, target.model, document.vector.size() / sizeof(float),
                    sqlite::Blob { document.vector }, document.hash, document.snippet, now)));
            stored.push_back(document.doc);
        }
        // A document that was changed in the meantime stays unmarked.
        TRY(target.check(connection, stored));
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
    isComputing_ = false;
    if (count && *count > 0) {
        log_("indexed {} local document embeddings", *count);
        releaseFreeMemory();
    }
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
