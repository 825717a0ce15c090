#include "embeddings/vector_index.h"

#include "embeddings/embedding_vector.h"
#include "embeddings/model_file.h"
#include "wiki/test_wiki.h"

#include <cmath>
#include <gmock/gmock.h>
#include <limits>

namespace zelvik::embeddings {
namespace {

using ::testing::ElementsAre;

DocumentVectors documents(std::vector<std::int64_t> const& ids, EmbeddingVector const& vector)
{
    auto const stored = DocumentVector::decode(encodeLocalVector(vector).value(), std::ssize(vector));
    DocumentVectors all;
    for (auto const id : ids)
        all.entries.push_back({ id, 0, stored });
    return all;
}

TEST(EmbeddingVectors, AreStoredAsLittleEndianFloats)
{
    EmbeddingVector const vector { 1.5F, -2, 0 };
    auto const bytes = encodeLocalVector(vector).value();
    EXPECT_EQ(bytes, std::string_view("\0\0\xc0\x3f\0\0\0\xc0\0\0\0\0", 12));
    EmbeddingVector numbers { 7 };
    ASSERT_TRUE(decodeLocalVector(bytes, 3, numbers));
    EXPECT_THAT(numbers, ElementsAre(7, 1.5F, -2, 0));
    EXPECT_EQ(decodeLocalVector(bytes, 4, numbers).error().text(), "vector byte length 12 does not match 4 dimensions");
    EXPECT_FALSE(decodeLocalVector("", 0, numbers));
    EXPECT_FALSE(decodeLocalVector("12345", 1, numbers));
    EXPECT_EQ(encodeLocalVector({}).error().text(), "empty embedding vector");
    for (float const bad : { std::numeric_limits<float>::infinity(), std::numeric_limits<float>::quiet_NaN() })
        EXPECT_EQ(encodeLocalVector({ { 1, bad } }).error().text(), "embedding vector contains a non-finite value");
}

TEST(EmbeddingVectors, AreComparedByCosineSimilarity)
{
    constexpr double none = 0;
    struct {
        EmbeddingVector query;
        EmbeddingVector stored;
        double score;
    } const cases[] = {
        { { 1, 2, 3, 4, 5, 6 }, { 2, 4, 6, 8, 10, 12 }, 1 },
        { { 1, 0, 0, 0, 1 }, { 0, 0, 0, 0, 2 }, std::sqrt(0.5) },
        { { 5, 0, 0, 0 }, { 1, 4, 2, 2 }, 0.2 },
        { { 5, 0, 0, 0 }, { 0.99F, 4, 2, 2 }, none },
        { { 1, 0 }, { -3, 0 }, none },
        { { 1, 0 }, { 0, 0 }, none },
        { { 0, 0 }, { 1, 0 }, none },
        { { 1, 0 }, { 1 }, none },
        { {}, { 1 }, none },
    };
    for (auto const& [query, stored, score] : cases) {
        auto const rows = documents({ 3 }, stored).localSemanticRows(query);
        EXPECT_NEAR(rows.empty() ? none : rows.front().score, score, 1e-12) << ::testing::PrintToString(stored);
    }

    std::vector<std::int64_t> order;
    for (auto const& row : documents({ 9, 3, 7 }, { 1, 1 }).localSemanticRows({ { 1, 0 } }))
        order.push_back(row.doc);
    EXPECT_THAT(order, ElementsAre(3, 7, 9));
}

struct NamedModel final : localEmbeddingProvider {
    explicit NamedModel(std::string name, std::string fileName = {})
        : model(std::move(name))
        , file(fileName.empty() ? model : std::move(fileName))
    {
    }
    Result<std::vector<EmbeddingVector>> Embed(Context const&, std::vector<std::string> const&) override { return {}; }
    Result<EmbeddingVector> embedQuery(Context const&, std::string const&) override { return {}; }
    std::string const& ModelID() const override { return model; }
    std::string const& FileID() const override { return file; }
    std::string const model, file;
};

class VectorIndexTest : public testing::TestWiki {
protected:
    VectorIndexTest()
    {
        for (auto const* name : { "m", "another" })
            EXPECT_TRUE(useVectorsOfFile(context, *cache, NamedModel(name)));
    }

    void embed(std::int64_t doc, std::string_view model = "m")
    {
        run("INSERT OR REPLACE INTO embeddings (tenant_id, doc_id, model, dimensions, vector, content_hash, "
            "created_at) "
            "VALUES ((SELECT tenant_id FROM docs WHERE id = ?), ?, ?, 1, ?, '', '')",
            doc, doc, model, sqlite::Blob { encodeLocalVector({ { 1 } }).value() });
    }

    std::map<std::int64_t, std::shared_ptr<DocumentVector const>> read(
        std::uint64_t tenant = 1, NamedModel const& model = NamedModel("m"))
    {
        std::map<std::int64_t, std::shared_ptr<DocumentVector const>> vectors;
        for (auto const& entry : index.read(context, tenant, model).value()->entries)
            vectors[entry.doc] = entry.vector;
        return vectors;
    }

    VectorIndex index { *cache };
};

TEST_F(VectorIndexTest, ReadsOnlyWhatIsNew)
{
    add({ { 1, "a", "" }, { 2, "b", "" }, { 3, "c", "" }, { 4, "of others", "", { .tenant = 2 } } });
    for (std::int64_t const doc : { 1, 2, 4 })
        embed(doc);
    embed(3, "another");
    auto const first = read();
    EXPECT_EQ(first.size(), 2u);

    embed(2);
    embed(3);
    auto const second = read();
    EXPECT_EQ(second.size(), 3u);
    EXPECT_EQ(second.at(1), first.at(1)) << "the one that was read before";
    EXPECT_NE(second.at(2), first.at(2)) << "replaced";

    run("UPDATE docs SET is_archived = 1 WHERE id = 1");
    EXPECT_EQ(read().size(), 2u);
    run("UPDATE docs SET is_archived = 0 WHERE id = 1");
    EXPECT_EQ(read().at(1), first.at(1));
    index.releaseIfUnused();
    EXPECT_EQ(read().at(1), first.at(1)) << "there was a search before";
    index.releaseIfUnused();
    index.releaseIfUnused();
    EXPECT_NE(read().at(1), first.at(1));
    EXPECT_EQ(read(2).size(), 1u);
    EXPECT_EQ(read(1, NamedModel("another")).size(), 1u);
}

TEST_F(VectorIndexTest, TheVectorsOfEachModelFileAreKept)
{
    add({ { 1, "a", "" }, { 2, "b", "" } });
    NamedModel const first("m", "m of 2025"), second("m", "m of 2026");
    ASSERT_TRUE(useVectorsOfFile(context, *cache, first));
    embed(1);
    EXPECT_EQ(read(1, second).size(), 0u);
    ASSERT_TRUE(useVectorsOfFile(context, *cache, second));
    embed(1);
    embed(2);
    EXPECT_EQ(read(1, second).size(), 2u);
    EXPECT_EQ(read(1, first).size(), 0u);
    for (auto const& [model, count] : { std::pair(&first, 1u), std::pair(&second, 2u) }) {
        ASSERT_TRUE(useVectorsOfFile(context, *cache, *model));
        EXPECT_EQ(read(1, *model).size(), count);
    }
}

} // namespace
} // namespace zelvik::embeddings
