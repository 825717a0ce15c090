#include "web_bundle/bundle_cache.h"

#include "testing/recorded_log.h"
#include "testing/temporary_home.h"
#include "web_bundle/test_bundle.h"

#include <gmock/gmock.h>

namespace zelvik {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::StartsWith;

class BundleCache : public ::testing::Test {
protected:
    std::optional<std::string> resolve() { return resolve_cached_bundle(home_.path(), "1.0.80", log_); }
    void add(std::string const& version) { testing::write_files(home_ / version, testing::site()); }
    void mark(std::string const& marker, std::string const& version)
    {
        ASSERT_TRUE(write_bundle_marker(home_.path(), marker, version));
    }

    testing::TemporaryHome home_;
    testing::RecordedLog log_;
};

TEST_F(BundleCache, ReadsAndWritesMarkers)
{
    EXPECT_EQ(read_bundle_marker(home_.path(), "active"), std::nullopt);
    mark("active", "1.4.0");
    mark("active", "1.5.0");
    EXPECT_EQ(readFile(home_ / "active").value(), "1.5.0");
    EXPECT_FALSE(std::filesystem::exists(home_ / "active.tmp"));

    struct Case {
        std::string content;
        std::optional<std::string> version;
    };
    for (auto const& [content, version] :
        { Case { " 1.5.0 \r\n", "1.5.0" }, Case { "\u00a0\n", {} }, Case { "", {} }, Case { "1.\xff", {} } }) {
        ASSERT_TRUE(replaceFile(home_ / "active", content, Access::Ordinary));
        EXPECT_EQ(read_bundle_marker(home_.path(), "active"), version) << content;
    }

    // An empty folder at a marker's path is removed; a non-empty one is an error.
    std::filesystem::create_directory(home_ / "previous");
    mark("previous", "1.4.0");
    EXPECT_EQ(read_bundle_marker(home_.path(), "previous"), "1.4.0");
    std::filesystem::remove(home_ / "active");
    std::filesystem::create_directories(home_ / "active/full");
    EXPECT_THAT(
        write_bundle_marker(home_.path(), "active", "1").error().text(), StartsWith("remove stale active after "));
}

TEST_F(BundleCache, ABundleIsValidIfAllReferencedAssetsExist)
{
    testing::write_files(home_.path(), { { "_nuxt/a.js", "" }, { "_nuxt/b.css", "" }, { "secret.js", "" } });
    std::string const none = "root index.html has no _nuxt asset references";
    std::string const missing = "missing asset referenced by root index.html: ";
    std::string const invalid = "invalid asset path in root index.html: ";

    struct Case {
        std::string_view page;
        std::string message;
    };
    Case const cases[] = {
        { R"(<script src="/_nuxt/a.js?v=3"></script><link href='//_nuxt/b.css#x'>)", "" },
        { R"(<script src="_nuxt/./a.js">)", "" },
        { R"(<link href="/assets/x.css"><script src=/_nuxt/gone.js><a src = "/_nuxt/gone.js">)", none },
        { R"(<script SRC="/_nuxt/gone.js">)", none },
        { R"(<script src="/_nuxt/gone.js)", none },
        { "", none },
        { R"(<script src="/_nuxt/../secret.js">)", invalid + "_nuxt/../secret.js" },
        { R"(<script src="/_nuxt/..\secret.js">)", invalid + "_nuxt/..\\secret.js" },
        { R"(<script src="/_nuxt/">)", missing + "_nuxt/" },
        // Double quotes before single ones, src before href: this decides which one is named.
        { R"(<a href='_nuxt/1'><a src='_nuxt/2'><a href="_nuxt/3"><a src="_nuxt/4">)", missing + "_nuxt/4" },
        { R"(<a href='_nuxt/1'><a src='_nuxt/2'><a href="_nuxt/3">)", missing + "_nuxt/3" },
        { R"(<a href='_nuxt/1'><a src='_nuxt/2'>)", missing + "_nuxt/2" },
    };
    for (auto const& [page, message] : cases) {
        testing::write_files(home_.path(), { { "index.html", std::string(page) } });
        auto const valid = validate_extracted_bundle(home_.path());
        EXPECT_EQ(valid ? "" : valid.error().text(), message) << page;
    }
    std::filesystem::remove(home_ / "index.html");
    EXPECT_THAT(validate_extracted_bundle(home_.path()).error().text(), StartsWith("read " + home_.path().native()));
}

TEST_F(BundleCache, ACachedVersionMustBeCompatibleWithThisShell)
{
    add("1");
    auto const problem = [&] {
        auto const valid = validate_cached_bundle(home_.path(), "1", "1.0.80");
        return valid ? "" : valid.error().text();
    };
    EXPECT_EQ(problem(), ""); // without a manifest, only the files are checked

    auto manifest = testing::manifest_of("1", "archive");
    testing::write_files(home_ / "1", { { std::string(BUNDLE_METADATA_FILE), write_bundle_manifest(manifest) } });
    EXPECT_EQ(problem(), "");
    manifest.requirements.minimumShellVersion = "9.0.0";
    testing::write_files(home_ / "1", { { std::string(BUNDLE_METADATA_FILE), write_bundle_manifest(manifest) } });
    EXPECT_EQ(problem(), "desktop 9.0.0 or newer is required");
    testing::write_files(home_ / "1", { { std::string(BUNDLE_METADATA_FILE), "half" } });
    EXPECT_THAT(problem(), StartsWith("parse " + (home_ / "1").native()));
}

TEST_F(BundleCache, FallsBackToThePreviousVersionAndRepairsTheMarkers)
{
    EXPECT_EQ(resolve(), std::nullopt);
    add("1");
    add("2");
    mark("previous", "1");
    mark("active", "2");
    EXPECT_EQ(resolve(), "2");
    EXPECT_THAT(log_.take(), IsEmpty());

    std::filesystem::remove(home_ / "2/_nuxt/entry.js");
    EXPECT_EQ(resolve(), "1");
    EXPECT_THAT(log_.take(),
        ElementsAre("[web-bundle] clearing invalid active bundle 2: missing asset referenced by root index.html: "
                    "_nuxt/entry.js"));
    EXPECT_EQ(read_bundle_marker(home_.path(), "active"), "1");
    EXPECT_EQ(read_bundle_marker(home_.path(), "previous"), "1");

    std::filesystem::remove_all(home_ / "1");
    EXPECT_EQ(resolve(), std::nullopt);
    EXPECT_THAT(log_.take(),
        ElementsAre(HasSubstr("clearing invalid active bundle 1"), HasSubstr("clearing invalid previous bundle 1")));
    EXPECT_FALSE(std::filesystem::exists(home_ / "active") || std::filesystem::exists(home_ / "previous"));
}

TEST_F(BundleCache, RemovesOnlyOldVersions)
{
    for (auto const version : { "1", "2", "3", ".staging-4" })
        add(version);
    mark("active", "3");
    std::filesystem::create_directory_symlink(home_ / "3", home_ / "link");
    remove_old_bundles(home_.path(), { "3", "2" }, log_);

    std::vector<std::string> left;
    for (auto const& entry : std::filesystem::directory_iterator(home_.path()))
        left.push_back(entry.path().filename());
    EXPECT_THAT(left, ::testing::UnorderedElementsAre("2", "3", ".staging-4", "active"));
    EXPECT_TRUE(std::filesystem::exists(home_ / "3/index.html"));
    EXPECT_THAT(log_.take(), ::testing::Contains("[web-bundle] gc removing old version: 1"));
}

} // namespace
} // namespace zelvik
