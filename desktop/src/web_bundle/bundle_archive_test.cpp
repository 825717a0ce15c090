#include "web_bundle/bundle_archive.h"

#include "base/text.h"
#include "testing/temporary_home.h"
#include "web_bundle/test_bundle.h"

#include <gmock/gmock.h>

namespace zelvik {
namespace {

class BundleArchive : public ::testing::Test {
protected:
    // The files in the destination folder and next to it.
    std::vector<std::string> unpacked() const
    {
        std::vector<std::string> files;
        for (auto const& entry : std::filesystem::recursive_directory_iterator(home_.path())) {
            auto const name = entry.path().lexically_relative(home_ / "bundle").native();
            if (entry.symlink_status().type() == std::filesystem::file_type::regular)
                files.push_back(name + "=" + readFile(entry.path()).value());
            else if (!entry.is_directory())
                files.push_back(name + " is no file");
        }
        std::ranges::sort(files);
        return files;
    }

    Result<> extract(std::string_view archive, std::uint64_t size_limit = 1 << 20) const
    {
        TRY(makeFolder(home_ / "bundle", Access::Ordinary));
        return extract_bundle_zip(archive, home_ / "bundle", size_limit);
    }

    testing::TemporaryHome home_;
};

TEST_F(BundleArchive, SkipsEntriesThatEscapeTheFolder)
{
    auto const archive = testing::zip({
        { "index.html", "page" },
        { "empty/", "" },
        { "a\\b.js", "b" },
        { "a/../c.js", "c" },
        { "\u00e4.js", "d" },
        { "../evil.js", "1" },
        { "..\\evil.js", "2" },
        { "a/../../evil.js", "3" },
        { "C:/evil.js", "4" },
        { "/evil.js", "5" },
        { "\\\\server\\share\\evil.js", "6" },
    });
    auto const extracted = extract(archive);
    ASSERT_TRUE(extracted) << extracted.error().text();
    EXPECT_THAT(unpacked(), ::testing::ElementsAre("a/b.js=b", "c.js=c", "index.html=page", "\u00e4.js=d"));
    EXPECT_TRUE(std::filesystem::is_directory(home_ / "bundle/empty"));
}

TEST_F(BundleArchive, ExtractsLinksAsFilesAndKeepsTheLastDuplicate)
{
    auto archive = testing::zip(
        { { "link", "../outside" }, { "link/evil.js", "1" }, { "two0.js", "first" }, { "two1.js", "second" } }, "link");
    EXPECT_THAT(extract(archive).error().text(), ::testing::StartsWith("mkdir parent: "));
    EXPECT_THAT(unpacked(), ::testing::ElementsAre("link=../outside"));

    archive = testing::zip({ { "link", "../outside" }, { "two0.js", "first" }, { "two1.js", "second" } }, "link");
    ASSERT_TRUE(extract(text::replaceAll(archive, "two1.js", "two0.js")));
    EXPECT_THAT(unpacked(), ::testing::ElementsAre("link=../outside", "two0.js=second"));
}

TEST_F(BundleArchive, RejectsCorruptArchives)
{
    EXPECT_THAT(extract("no archive").error().text(), ::testing::StartsWith("open zip: "));
    auto archive = testing::zip({ { "a.js", std::string(100, 'a') + "stored as it is: 0123456789" } });
    EXPECT_THAT(extract(archive.substr(0, archive.size() - 30)).error().text(), ::testing::StartsWith("open zip: "));
    archive[45] = char(archive[45] ^ 0x55); // in the compressed content
    EXPECT_THAT(extract(archive).error().text(), ::testing::StartsWith("read entry: "));
    EXPECT_THAT(extract(testing::zip({ { "a", "1" }, { "a/", "" } })).error().text(), ::testing::StartsWith("mkdir: "));
    EXPECT_THAT(
        extract(testing::zip({ { "b/", "" }, { "b", "1" } })).error().text(), ::testing::StartsWith("create: "));
}

TEST_F(BundleArchive, EnforcesTheSizeLimit)
{
    std::string const zeros(60'000, '\0');
    auto const archive = testing::zip({ { "one", zeros }, { "two", zeros } });
    EXPECT_LT(archive.size(), 1000u);
    EXPECT_TRUE(extract(archive, 120'000));
    EXPECT_EQ(extract(archive, 119'999).error().text(), "read entry: the archive unpacks to more than 119999 bytes");
}

} // namespace
} // namespace zelvik
