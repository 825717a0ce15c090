#include "llmserver/installed_models.h"

#include "testing/temporary_home.h"

#include <gmock/gmock.h>

namespace zelvik::llmserver {
namespace {

using ::testing::ElementsAre;
using ::testing::StartsWith;

TEST(InstalledModels, ListsModelFilesWithEarlierFoldersFirst)
{
    testing::TemporaryHome const home;
    for (Path const name : { "bundled/shared.bin", "imported/shared.gguf", "imported/mine.gguf", "models/mine.gguf",
             "models/mine.mmproj.gguf", "models/Vision.gguf", "models/Vision.mmproj.gguf", "models/both.bin",
             "models/both.gguf", "models/orphan.mmproj.gguf", "models/half.gguf.partial", "models/upper.GGUF",
             "models/folder.gguf/inner.gguf" }) {
        ASSERT_TRUE(makeFolder(home / name.parent_path(), Access::Ordinary));
        ASSERT_TRUE(createFile(home / name, "1234", Access::Ordinary));
    }
    std::filesystem::create_symlink(home / "nowhere", home / "models/dangling.gguf");
    std::filesystem::create_symlink(home / "imported/mine.gguf", home / "models/link.gguf");

    auto const installed = ListInstalled(
        { { "", Source::Bundled }, { home / "missing", Source::Bundled }, { home / "bundled", Source::Bundled },
            { home / "imported", Source::Imported }, { home / "models", Source::Registry } });
    std::vector<std::string> listed;
    for (auto const& model : installed.value()) {
        listed.push_back(
            fmt::format("{} {} {} {} {} [{}]", model.ID, toString(model.Kind), toString(model.Source), model.SizeBytes,
                model.ModelPath.lexically_relative(home.path()).string(), model.MmprojPath.filename().string()));
        EXPECT_LT(std::chrono::abs(systemClock().now() - model.InstalledAt), std::chrono::minutes(5));
    }
    EXPECT_THAT(listed,
        ElementsAre("Vision llm registry 8 models/Vision.gguf [Vision.mmproj.gguf]",
            "both llm registry 4 models/both.gguf []", "link llm registry 4 models/link.gguf []",
            "mine llm imported 4 imported/mine.gguf []", "shared speech bundled 4 bundled/shared.bin []"));

    EXPECT_THAT(ListInstalled({ { home / "models/both.bin", Source::Registry } }).error().text(), StartsWith("read "));
}

TEST(InstalledModels, ContextSizeFollowsMemoryAndModelSize)
{
    constexpr double GiB = 1 << 30;
    struct {
        double model;
        std::int64_t override;
        double memory;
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
