/*
 * Tests the search on a small wiki with hand-made vectors and a provider that gives a fixed
 * answer, so that the expected order can be worked out from the fusion formula. Most tests add
 * documents, give some of them a vector, and compare the ids that come back. The provider also
 * records the texts it was given, which shows whether the model was asked, and what. The last test
 * checks the fusion by itself, without a cache.
 */
#include "wiki/hybrid_search.h"

#include "base/log.h"
#include "embeddings/embedding_vector.h"
#include "embeddings/model_file.h"
#include "wiki/test_wiki.h"

#include <gmock/gmock.h>
#include <limits>

namespace zelvik::wiki {
namespace {

using embeddings::EmbeddingVector;
using embeddings::encodeLocalVector;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

// Gives the same response whatever the text, so a document's similarity depends on its stored
// vector alone. Queries go through Embed too and are recorded with the other inputs.
struct FixedProvider : embeddings::localEmbeddingProvider {
    Result<std::vector<EmbeddingVector>> Embed(Context const&, std::vector<std::string> const& texts) override
    {
        inputs.insert(inputs.end(), texts.begin(), texts.end());
        return response;
    }
    Result<EmbeddingVector> embedQuery(Context const& context, std::string const& query) override
    {
        auto const vectors = TRY(Embed(context, { query }));
        return vectors.size() == 1 ? Result<EmbeddingVector>(vectors.front()) : fail("not one vector");
    }
    std::string const& ModelID() const override { return model; }

    std::string model = "m";
    std::vector<std::string> inputs;
    Result<std::vector<EmbeddingVector>> response = std::vector<EmbeddingVector> { { 1, 0, 0 } };
};

class HybridSearchTest : public testing::TestWiki {
protected:
    // The members below are initialised before this body runs, so the provider exists here.
    HybridSearchTest() { EXPECT_TRUE(embeddings::useVectorsOfFile(context, *cache, *provider)); }

    // The tenant is taken from the document's row, so the document must be added first. The
    // snippet shows in a result that the row was found by its vector and not by its words.
    void embed(
        std::int64_t doc, EmbeddingVector const& vector, std::string_view model = "m", std::int64_t dimensions = 3)
    {
        run("INSERT INTO embeddings (tenant_id, doc_id, model, dimensions, vector, content_hash, text_snippet, "
            "created_at) VALUES ((SELECT tenant_id FROM docs WHERE id = ?), ?, ?, ?, ?, '', 'by meaning', '')",
            doc, doc, model, dimensions, sqlite::Blob { encodeLocalVector(vector).value() });
    }

    // Searches as tenant 1; space 0 stands for all spaces.
    Result<std::vector<docRow>> find(std::string_view query, std::int64_t limit = 10, std::int64_t space = 0)
    {
        return search.searchLocalHybrid(context, { 1, space }, query, limit);
    }

    // The order of these members matters, since later ones are built from earlier ones. The test
    // shares the provider with the models, so it can change the response between searches.
    std::shared_ptr<FixedProvider> provider = std::make_shared<FixedProvider>();
    Tasks tasks { context, silentLog() };
    llmserver::LocalModels localModels { config, tasks, silentLog() };
    embeddings::EmbeddingModels models { config, localModels, provider };
    embeddings::SemanticSearch semanticSearch { config, *cache, models };
    HybridSearch search { *cache, wiki, semanticSearch };
};

// Document 2 is in both rankings and so passes 1, which has 1.25/61 from its words. Document 3 has
// no matching word and gets at most 1/61, so it comes last. The others are archived, of another
// tenant, too dissimilar, of another model, or damaged.
TEST_F(HybridSearchTest, CombinesFullTextAndSemanticMatches)
{
    add({
        { 1, "compost", "" },
        { 2, "compost heap", "" },
        { 3, "worms", "", { .space = 5 } },
        { 4, "archived", "", { .archived = true } },
        { 5, "of others", "", { .tenant = 2 } },
        { 6, "far away", "" },
        { 7, "another model", "" },
        { 8, "damaged", "" },
    });
    embed(2, { 2, 0, 0 });
    embed(3, { 3, 1, 0 });
    embed(4, { 1, 0, 0 });
    embed(5, { 1, 0, 0 });
    // The cosine with the query's vector is about 0.19, too low to be found.
    embed(6, { 0.19F, 1, 0 });
    embed(7, { 1, 0, 0 }, "another");
    // Two numbers stored as three dimensions, so the length of the bytes is wrong.
    embed(8, { 1, 0 });

    auto const rows = find(" compost ").value();
    EXPECT_THAT(ids(find(" compost ")), ElementsAre(2, 1, 3));
    // Document 2 has a vector as well, but a row that the words found is read as a full-text
    // match.
    EXPECT_EQ(rows[0].snippet, "");
    EXPECT_EQ(rows[2].snippet, "by meaning");
    EXPECT_EQ(rows[2].space_id, 5);
    EXPECT_EQ(provider->inputs.front(), "compost");
    // The words alone would put 1 first. Document 2 wins because the rankings are merged from four
    // times the limit and cut afterwards.
    EXPECT_THAT(ids(find("compost", 1)), ElementsAre(2));
    EXPECT_THAT(ids(find("compost", 10, 5)), ElementsAre(3));
    // Four times this limit would overflow if it weren't capped before the multiplication.
    EXPECT_THAT(ids(find("compost", std::numeric_limits<std::int64_t>::max())), ElementsAre(2, 1, 3));

    run("UPDATE docs SET is_archived = 1 WHERE id = 3");
    EXPECT_THAT(ids(find("compost")), ElementsAre(2, 1)) << "changes take effect immediately";
}

TEST_F(HybridSearchTest, FallsBackToFullTextSearch)
{
    add({ { 1, "compost", "" }, { 2, "compost heap", "" }, { 3, "worms", "" } });
    EXPECT_THAT(ids(find("compost")), ElementsAre(1, 2));
    EXPECT_THAT(provider->inputs, IsEmpty()) << "there are no document vectors";

    embed(3, { 1, 0, 0 });
    // An error, no vector, an empty one, two for one query, one with too few dimensions, and one
    // without a direction. None may add document 3 or fail the search.
    for (auto const& response : std::vector<Result<std::vector<EmbeddingVector>>> {
             fail("no server"),
             std::vector<EmbeddingVector>(),
             std::vector<EmbeddingVector> { {} },
             std::vector<EmbeddingVector> { { 1, 0, 0 }, { 1, 0, 0 } },
             std::vector<EmbeddingVector> { { 1, 0 } },
             std::vector<EmbeddingVector> { { 0, 0, 0 } },
         }) {
        provider->response = response;
        EXPECT_THAT(ids(find("compost")), ElementsAre(1, 2));
        EXPECT_THAT(ids(find("compost", 1)), ElementsAre(1));
    }
}

TEST_F(HybridSearchTest, RetriesInvalidQueriesAsPlainWords)
{
    add({ { 1, "compost", "" }, { 2, "heap", "" }, { 3, "worms", "" } });
    for (bool const withVectors : { false, true }) {
        if (withVectors)
            embed(3, { 1, 0, 0 });
        provider->inputs.clear();
        // The quote isn't closed, so the query fails and is repeated with any of its words. With
        // vectors, document 3 joins by similarity.
        EXPECT_EQ(ids(find("\"compost heap")).size(), withVectors ? 3u : 2u);
        auto const found = find("compost-heap: v/2").value();
        EXPECT_EQ(found.at(0).title, "compost");
        auto const inputCount = provider->inputs.size();
        // A lone quote leaves no words to retry with, so the first error is returned.
        EXPECT_TRUE(find("\"").error().is(Cause::Database));
        EXPECT_EQ(provider->inputs.size(), inputCount) << "a failed search does not call the model";
    }
}

TEST_F(HybridSearchTest, FindsDocumentsWithSomeOfTheWords)
{
    add({ { 1, "Watering", "tomato watering rota" }, { 2, "Tomato soup", "" }, { 3, "C++", "language" },
        { 4, "R&D", "" }, { 5, "D", "" } });
    EXPECT_THAT(ids(find("tomato watering")), ElementsAre(1)) << "only the ones with all words, if there are any";
    // No document has "schedule", so the query finds nothing and is repeated with any of its
    // words. Document 1 has two of them and 2 has one.
    EXPECT_THAT(ids(find("tomato watering schedule")), ElementsAre(1, 2));
    EXPECT_THAT(ids(find("\"tomato\" \"schedule\"")), IsEmpty()) << "quoted words are meant exactly";
    EXPECT_THAT(ids(find("C++")), ElementsAre(3));
    // The signs aren't indexed, so C# and C++ both come down to the letter C.
    EXPECT_THAT(ids(find("C#")), ElementsAre(3));
    // Although the retry accepts any of the words, document 5, which has just the D, must not be
    // found.
    EXPECT_THAT(ids(find("R&D")), ElementsAre(4));
    EXPECT_THAT(ids(find("kettle")), IsEmpty());
}

TEST_F(HybridSearchTest, TitlesComeFirst)
{
    std::string minutes;
    for (int i = 0; i < 1000; ++i)
        minutes += "We talked about the roof. ";
    // Document 1 repeats the words in a short text, while 2 has them in its title above 26,000
    // bytes that don't mention them.
    add({ { 1, "Notes", "Open day: who comes to the open day? Open all day." }, { 2, "Open day", minutes },
        { 3, "Letter", "The open day is in June." } });
    EXPECT_EQ(ids(find("open day")).front(), 2);
    EXPECT_EQ(ids(find("\"open\" OR \"day\" *", 1)), std::vector<std::int64_t> { 2 });
}

// Searched once without vectors and once with them, since each way puts the archived rows last by
// itself.
TEST_F(HybridSearchTest, ArchivedDocumentsComeLast)
{
    add({ { 1, "Prices", "", { .archived = true } }, { 2, "Shop", "The prices of this year" } });
    EXPECT_THAT(ids(find("prices")), ElementsAre(2, 1));
    embed(2, { 1, 0, 0 });
    EXPECT_THAT(ids(find("prices")), ElementsAre(2, 1));
}

TEST_F(HybridSearchTest, ComparesTheQuestionAndNotTheQuery)
{
    add({ { 1, "Watering", "" }, { 2, "Garden", "" } });
    embed(2, { 1, 0, 0 });
    // Document 1 is found by the query and 2 by the question, which reaches the model trimmed.
    auto const rows = search.searchLocalHybrid(context, { 1 }, "\"watering\" OR \"plants\"", 10, " Who waters them? ");
    EXPECT_THAT(ids(rows), ElementsAre(1, 2));
    EXPECT_THAT(provider->inputs, ElementsAre("Who waters them?"));
}

TEST_F(HybridSearchTest, SearchesForTheBeginningOfALongText)
{
    // Document 3 would match if the whole letter were searched, but the first 1500 bytes end soon
    // after word197.
    add({ { 1, "Watering", "" }, { 2, "Garden", "" }, { 3, "word5000", "" } });
    std::string letter = " Who does the watering? ";
    for (int i = 0; i <= 5000; ++i)
        letter += fmt::format("word{} ", i);
    EXPECT_THAT(ids(find(letter)), ElementsAre(1)) << "without vectors";
    embed(2, { 1, 0, 0 });
    EXPECT_THAT(ids(find(letter)), ElementsAre(1, 2));
    EXPECT_THAT(provider->inputs.back(), ::testing::StartsWith("Who does the watering? word0"));
    EXPECT_LT(provider->inputs.back().size(), 2000u) << "more doesn't fit every model";
}

TEST_F(HybridSearchTest, ReturnsTenRowsByDefault)
{
    for (std::int64_t id = 1; id <= 50; ++id)
        add({ { id, "compost", "" } });
    EXPECT_EQ(ids(find("compost", 0)).size(), 10u);
    for (std::int64_t const id : { 41, 40 })
        embed(id, { 1, 0, 0 });
    // Document 40 has both a word match and a vector, but a limit of 2 takes just the matches 1 to
    // 8 into the fusion.
    EXPECT_THAT(ids(find("compost", 2)), ElementsAre(1, 2)) << "only the first 8 matches are candidates";
    // The limit becomes 10, so there are 40 candidates, and document 40 is the last of them. It
    // scores about 1.25/100 + 1/61 = 0.029, more than the 0.020 of document 1. Document 41 has its
    // vector alone, at most 0.016, and stays behind 9 with 0.018.
    EXPECT_THAT(ids(find("compost", -1)), ElementsAre(40, 1, 2, 3, 4, 5, 6, 7, 8, 9));
}

// In the third case, document 2 is second in both lists and still beats both firsts: 0.036 against
// 0.020 and 0.016. The limit then drops document 3.
TEST(RankFusion, WeighsBothRankings)
{
    struct {
        std::vector<std::int64_t> fullText;
        std::vector<std::int64_t> semantic;
        std::int64_t limit;
        std::vector<std::pair<std::int64_t, double>> expected;
    } const cases[] = {
        { { 1 }, { 1 }, 10, { { 1, 1.25 / 61 + 1.0 / 61 } } },
        { { 1 }, { 2 }, 10, { { 1, 1.25 / 61 }, { 2, 1.0 / 61 } } },
        { { 1, 2 }, { 3, 2 }, 2, { { 2, 1.25 / 62 + 1.0 / 62 }, { 1, 1.25 / 61 } } },
        { {}, { 9, 8, 7 }, 2, { { 9, 1.0 / 61 }, { 8, 1.0 / 62 } } },
        { { 3 }, { 9, 8, 7, 3 }, 1, { { 3, 1.25 / 61 + 1.0 / 64 } } },
        { {}, {}, 10, {} },
    };
    for (auto const& [fullText, semantic, limit, expected] : cases) {
        std::vector<embeddings::SemanticMatch> similar;
        // The size before the insertion is the rank, so ranks start at 0 and the first adds 1/61.
        for (auto const doc : semantic)
            similar.push_back({ doc, std::ssize(similar), 1 });
        auto const best = fuseLocalRanks(fullText, similar, limit);
        ASSERT_EQ(best.size(), expected.size());
        for (std::size_t i = 0; i < best.size(); ++i) {
            EXPECT_EQ(best[i].doc, expected[i].first);
            EXPECT_DOUBLE_EQ(best[i].score, expected[i].second);
        }
    }
}

} // namespace
} // namespace zelvik::wiki
