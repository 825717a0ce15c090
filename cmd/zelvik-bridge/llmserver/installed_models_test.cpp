/*
 * Tests listing, header reading, digests and the choice of a context size, using small files in a
 * temporary home. The files' contents are mostly irrelevant to the first test, whereas ggufFile
 * builds headers that are real enough for the tests of purpose and pooling. Those two tests put
 * one model at a time into the same folder and remove it before the next case.
 */
#include "llmserver/installed_models.h"

#include "testing/temporary_home.h"

#include <gmock/gmock.h>
#include <set>

namespace zelvik::llmserver {
namespace {

using ::testing::ElementsAre;
using ::testing::StartsWith;

TEST(InstalledModels, ListsModelFilesWithEarlierFoldersFirst)
{
    testing::TemporaryHome const home;
    // The names cover what a listing must decide: "shared" and "mine" exist in two folders, "both"
    // has two formats, "orphan" is a projector without a model, "half" is unfinished, "upper" has
    // its suffix in capitals, and "folder.gguf" is a folder that is not searched.
    for (Path const name : { "bundled/shared.bin", "imported/shared.gguf", "imported/mine.gguf", "models/mine.gguf",
             "models/mine.mmproj.gguf", "models/Vision.gguf", "models/Vision.mmproj.gguf", "models/both.bin",
             "models/both.gguf", "models/orphan.mmproj.gguf", "models/half.gguf.partial", "models/upper.GGUF",
             "models/folder.gguf/inner.gguf" }) {
        ASSERT_TRUE(makeFolder(home / name.parent_path(), Access::Ordinary));
        // Each file has 4 bytes, so a model listed with 8 includes its projector.
        ASSERT_TRUE(createFile(home / name, "1234", Access::Ordinary));
    }
    std::filesystem::create_symlink(home / "nowhere", home / "models/dangling.gguf");
    // A working link is listed under its own name and path, with the size of its target.
    std::filesystem::create_symlink(home / "imported/mine.gguf", home / "models/link.gguf");

    // The empty path and the missing folder must add nothing and cause no error.
    auto const installed = ListInstalled(
        { { "", Source::Bundled }, { home / "missing", Source::Bundled }, { home / "bundled", Source::Bundled },
            { home / "imported", Source::Imported }, { home / "models", Source::Registry } });
    std::vector<std::string> listed;
    for (auto const& model : installed.value()) {
        listed.push_back(
            fmt::format("{} {} {} {} {} [{}]", model.ID, toString(model.Kind), toString(model.Source), model.SizeBytes,
                model.ModelPath.lexically_relative(home.path()).string(), model.MmprojPath.filename().string()));
        // The tolerance is wide, yet it would reveal a file time converted from the wrong epoch.
        EXPECT_LT(std::chrono::abs(systemClock().now() - model.InstalledAt), std::chrono::minutes(5));
    }
    // Capitals sort before small letters. The imported "mine" has no projector, because the one in
    // the registry folder is not joined to a model of another folder.
    EXPECT_THAT(listed,
        ElementsAre("Vision llm registry 8 models/Vision.gguf [Vision.mmproj.gguf]",
            "both llm registry 4 models/both.gguf []", "link llm registry 4 models/link.gguf []",
            "mine llm imported 4 imported/mine.gguf []", "shared speech bundled 4 bundled/shared.bin []"));

    // The path exists but is a file, so unlike a missing folder it is an error.
    EXPECT_THAT(ListInstalled({ { home / "models/both.bin", Source::Registry } }).error().text(), StartsWith("read "));
}

// A GGUF file as converters write it: the model's parameters, then its vocabulary.
std::string ggufFile(std::string const& architecture, std::optional<std::uint32_t> pooling)
{
    std::string file = "GGUF";
    // Appends the value's bytes as they are in memory, so the argument's type decides the width.
    // GGUF is normally little-endian, so this presumes such a machine.
    auto const number = [&](auto value) { file.append(reinterpret_cast<char const*>(&value), sizeof value); };
    // A string is its length in 64 bits, then its bytes without a terminator.
    auto const text = [&](std::string const& value) {
        number(std::uint64_t(value.size()));
        file += value;
    };
    // The type must fit the value written next: 8 before text, 9 before list, 7 before a bool and
    // 4 before a 32-bit number.
    auto const key = [&](std::string const& name, std::uint32_t type) {
        text(name);
        number(type);
    };
    auto const list = [&](std::vector<std::string> const& values) {
        // The element type comes before the number of elements; 8 again means strings.
        number(std::uint32_t(8));
        number(std::uint64_t(values.size()));
        for (auto const& value : values)
            text(value);
    };
    number(std::uint32_t(3));
    number(std::uint64_t(100));
    // Must equal the number of key calls below: architecture, tags, causal and tokens, plus the
    // pooling type if there is one.
    number(std::uint64_t(pooling ? 5 : 4));
    key("general.architecture", 8);
    text(architecture);
    key("general.tags", 9);
    list({ "one", "two" });
    key(architecture + ".attention.causal", 7);
    // A bool takes one byte here, so a reader that skipped four would lose its place before the
    // pooling type.
    number(true);
    if (pooling) {
        key(architecture + ".pooling_type", 4);
        number(*pooling);
    }
    key("tokenizer.ggml.tokens", 9);
    // Makes 20,000 * (8 + 5) = 260,000 bytes that follow everything the tests ask about.
    list(std::vector<std::string>(20'000, "token"));
    return file;
}

TEST(InstalledModels, TheFilesHeaderTellsWhatAModelIsFor)
{
    // "qwen3-0.6b" is recognised by its pooling type alone, "bge-small" by its architecture alone,
    // and "Embedding-old" by its name alone. The damaged file is cut after 40 bytes: 24 of fixed
    // header, 8 of the first key's length and 8 of its name, so no architecture is found and it
    // counts as chat.
    struct {
        std::string name, content, purpose;
    } const cases[] = {
        { "llama.gguf", ggufFile("llama", {}), "chat" },
        { "nomic-v2.gguf", ggufFile("nomic-bert-moe", 1), "embeddings" },
        { "bge-small.gguf", ggufFile("bert", {}), "embeddings" },
        { "qwen3-0.6b.gguf", ggufFile("qwen3", 3), "embeddings" },
        { "reranker.gguf", ggufFile("qwen3", 4), "other" },
        { "projector.gguf", ggufFile("clip", {}), "other" },
        { "Embedding-old.gguf", ggufFile("llama", {}), "embeddings" },
        { "empty.gguf", "", "chat" },
        { "damaged.gguf", ggufFile("bert", 1).substr(0, 40), "chat" },
        { "first-version.gguf", std::string("GGUF\1\0\0\0", 8), "chat" },
        { "speech.bin", "lmgg", "speech" },
    };
    testing::TemporaryHome const home;
    for (auto const& [name, content, purpose] : cases) {
        ASSERT_TRUE(createFile(home / name, content, Access::Ordinary));
        auto const installed = ListInstalled({ { home.path(), Source::Registry } }).value();
        // Holds only if the previous round's file is gone, hence RemoveFiles at the end of the
        // loop.
        ASSERT_EQ(installed.size(), 1u);
        EXPECT_EQ(toString(installed.front().Purpose), purpose) << name;
        ASSERT_TRUE(RemoveFiles(installed.front().ModelPath));
    }
}

// What llama-server is told, and the name under which vectors are stored: those of different pooling don't compare.
TEST(InstalledModels, TheFilesHeaderTellsHowVectorsAreMade)
{
    // A missing type, 0 and 3 all mean "last", which is left out of the vectors' name; the others
    // are added in brackets.
    struct {
        std::optional<std::uint32_t> header;
        std::string pooling, vectorsID;
    } const cases[] = { { {}, "last", "m" }, { 0, "last", "m" }, { 1, "mean", "m (mean)" }, { 2, "cls", "m (cls)" },
        { 3, "last", "m" } };
    testing::TemporaryHome const home;
    for (auto const& [header, pooling, vectorsID] : cases) {
        ASSERT_TRUE(createFile(home / "m.gguf", ggufFile("bert", header), Access::Ordinary));
        auto const installed = ListInstalled({ { home.path(), Source::Registry } }).value();
        ASSERT_EQ(installed.size(), 1u);
        EXPECT_EQ(installed.front().Pooling, pooling);
        EXPECT_EQ(installed.front().vectorsIDWithoutFile(), vectorsID);
        ASSERT_TRUE(RemoveFiles(installed.front().ModelPath));
    }
}

TEST(InstalledModels, ADigestOfSamplesTellsFilesApart)
{
    testing::TemporaryHome const home;
    // Writes to the same path each time, so that a difference can come only from the content.
    auto const digest = [&](std::string const& content) {
        EXPECT_TRUE(replaceFile(home / "m.gguf", content, Access::Ordinary));
        return sampledDigest(home / "m.gguf");
    };
    std::string const model(1 << 20, 'x');
    auto const original = digest(model);
    EXPECT_EQ(digest(model), original);
    // Changes just the last byte, which the final piece must reach.
    auto otherEnd = model;
    otherEnd.back() = 'y';
    // A set drops duplicates, so a size of 8 proves that all digests differ. The text with one
    // more "x" differs from the original in length only, and the empty file differs from the
    // missing one by its size of 0 instead of -1.
    std::set const digests { original, digest(otherEnd), digest(std::string(1 << 20, 'y')), digest(model + "x"),
        digest("x"), digest("y"), digest(""), sampledDigest(home / "missing.gguf") };
    EXPECT_EQ(digests.size(), 8u);
}

TEST(InstalledModels, ContextSizeFollowsMemoryAndModelSize)
{
    // A double allows sizes such as 6.5 GiB just beyond a limit.
    constexpr double GiB = 1 << 30;
    struct {
        double model;
        std::int64_t override;
        double memory;
        // The cases lie on the limits and next to them: 6 GiB with 32 GiB of memory still gives
        // 32768, and 15.9 GiB of memory is too little for 16384.
        int expected;
    } const cases[] = { { 1, 1024, 64, 2048 }, { 1, 65536, 0, 32768 }, { 1, 4000, 64, 4000 }, { 6, 0, 32, 32768 },
        { 6.5, -1, 32, 16384 }, { 9, 0, 16, 16384 }, { 9.1, 0, 64, 8192 }, { 1, 0, 15.9, 8192 }, { 1, 0, 0, 8192 } };
    for (auto const& [model, override, memory, expected] : cases) {
        EXPECT_EQ(ChooseContextSize(std::int64_t(model * GiB), override, std::uint64_t(memory * GiB)), expected)
            << model << " GiB in " << memory;
    }
}

} // namespace
} // namespace zelvik::llmserver
