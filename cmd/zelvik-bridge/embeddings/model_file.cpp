#include "embeddings/model_file.h"

#include "base/time_text.h"

namespace zelvik::embeddings {

namespace {

Result<std::string> readFileID(Context const& context, DB& cache, std::string const& resource)
{
    auto row = TRY(cache.read(context, "SELECT last_cursor FROM sync_state WHERE resource = ?", resource));
    return TRY(row.next()) ? std::string(row.text(0)) : "";
}

Result<> rename(sqlite::Connection& cache, std::string_view from, std::string_view to)
{
    if (from != to)
        TRY(cache.run("UPDATE OR REPLACE embeddings SET model = ? WHERE model = ?", to, from));
    return {};
}

// Earlier versions didn't store which file their vectors are of. They are of this one if it is older than they are.
Result<> adoptOlderVectors(sqlite::Connection& cache, localEmbeddingProvider const& provider)
{
    auto const older = provider.olderVectors();
    if (older.id.empty())
        return {};
    TRY(cache.run("DELETE FROM embeddings WHERE model = ? AND created_at < ?", older.id,
        formatRfc3339(std::chrono::floor<std::chrono::seconds>(older.fileTime))));
    if (older.id != provider.ModelID())
        TRY(cache.run("DELETE FROM embeddings WHERE model = ?", provider.ModelID()));
    return rename(cache, older.id, provider.ModelID());
}

} // namespace

std::string modelFileResource(std::string_view model)
{
    return fmt::format("embeddings of {}", model);
}

Result<> useVectorsOfFile(Context const& context, DB& cache, localEmbeddingProvider const& provider)
{
    auto const& model = provider.ModelID();
    auto const& file = provider.FileID();
    auto const resource = modelFileResource(model);
    auto const previous = TRY(readFileID(context, cache, resource));
    if (previous == file)
        return {};
    return cache.write(context, [&](sqlite::Connection& connection) -> Result<> {
        TRY(previous.empty() ? adoptOlderVectors(connection, provider) : rename(connection, model, previous));
        TRY(rename(connection, file, model));
        TRY(connection.run(
            "INSERT OR REPLACE INTO sync_state (resource, last_synced_at, last_cursor) VALUES (?, '', ?)", resource,
            file));
        return {};
    });
}

} // namespace zelvik::embeddings
