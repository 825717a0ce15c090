#include "web_bundle/app_protocol.h"

#include "common/test_window.h"
#include "testing/recorded_log.h"
#include "testing/temporary_home.h"
#include "web_bundle/brotli_text.h"
#include "web_bundle/bundle_cache.h"
#include "web_bundle/test_bundle.h"
#include "web_bundle/web_bundles.h"

#include <gmock/gmock.h>

namespace zelvik {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

// An asset table for tests.
class Assets {
public:
    explicit Assets(std::map<std::string, std::string> files)
        : files_(std::move(files))
    {
        for (auto const& [path, content] : files_) {
            auto const compressed = compress(content).value();
            list_.push_back({ path, packed_.size(), compressed.size(), content.size() });
            packed_ += compressed;
        }
    }
    AssetTable table() const { return { list_, packed_.data() }; }

private:
    std::map<std::string, std::string> const files_;
    std::vector<PackedAsset> list_;
    std::string packed_;
};

class AppProtocolTest : public ::testing::Test {
protected:
    std::string get(std::string_view path)
    {
        auto const response = protocol_.handle_app_protocol(path);
        return fmt::format("{} {} {}", response.status, response.header("Content-Type"), response.body);
    }

    void serve_bundle(testing::Files const& more)
    {
        testing::write_files(cache_ / "1", testing::site());
        testing::write_files(cache_ / "1", more);
        ASSERT_TRUE(write_bundle_marker(cache_, "active", "1"));
    }

    testing::TemporaryHome home_;
    Path const cache_ = home_ / "web-cache";
    testing::TestWindow window_;
    testing::RecordedLog log_;
    Tasks tasks_ { Context::background(), log_ };
    WebBundles bundles_ { home_.path(), window_, tasks_, log_ };
    Assets const assets_ { { { "/index.html", "<!DOCTYPE html>built in" }, { "/splash.html", "<html>splash" },
        { "/capture/index.html", "<html>capture" }, { "/200.html", "<html>200" }, { "/a b.js", "blank()" },
        { "/sw.js", "no" }, { "/logo.svg", "<svg>" }, { "/data.json", "{}" }, { "/icon", "\x89PNG\r\n\x1a\n" } } };
    AssetTable const table_ = assets_.table();
    AppProtocol protocol_ { bundles_, table_, log_ };
};

TEST(AssetPathCandidates, GoFromTheRouteUpToTheRoot)
{
    EXPECT_THAT(asset_path_candidates("docs/guide/intro"),
        ElementsAre("docs/guide/intro", "docs/guide/intro/index.html", "docs/guide/index.html", "docs/index.html",
            "index.html"));
    EXPECT_THAT(asset_path_candidates("docs//"), ElementsAre("docs", "docs/index.html", "index.html"));
    EXPECT_THAT(asset_path_candidates(""), ElementsAre("index.html"));
    EXPECT_THAT(asset_path_candidates("v1.0/a\\b.js"), ElementsAre("v1.0/a/b.js"));
    for (auto const path : { "../secret", "a/../b", "a\\..\\b", "C:/Windows/win.ini", "\\x" })
        EXPECT_THAT(asset_path_candidates(path), IsEmpty()) << path;
}

TEST_F(AppProtocolTest, ServesBuiltInAssets)
{
    std::string const index = "200 text/html <!DOCTYPE html>built in";
    struct Case {
        std::string_view path;
        std::string expected;
    };
    Case const cases[] = {
        { "", index },
        { "/", index },
        { "//", index },
        { "/capture", "200 text/html <html>capture" },
        { "/capture/", "200 text/html <html>capture" },
        { "/200", "200 text/html <html>200" },
        { "/a%20b.js", "200 text/javascript blank()" },
        { "/logo.svg", "200 image/svg+xml <svg>" },
        { "/data.json", "200 application/json {}" },
        { "/icon", "200 image/png \x89PNG\r\n\x1a\n" },
        { "/missing.js", index },
        { "/docs/guide", index },
        { "/assets/sw.js", index },
        { "/../secret.txt", "404 text/plain not found: embedded asset /../secret.txt not found" },
        { "/C:/Windows/win.ini", "404 text/plain not found: embedded asset /C:/Windows/win.ini not found" },
    };
    for (auto const& [path, expected] : cases)
        EXPECT_EQ(get(path), expected) << path;
    EXPECT_EQ(protocol_.handle_app_protocol("/").header("Cache-Control"), "no-cache");
    EXPECT_THAT(log_.take(), ::testing::Contains("[web-bundle] 404: embedded asset /../secret.txt not found"));
}

TEST_F(AppProtocolTest, ServesTheCachedBundle)
{
    serve_bundle({ { "docs/index.html", "docs" }, { "docs/guide/index.html", "guide" }, { "a%20b.js", "literal" },
        { "font.WOFF2", "font" }, { "noise", "?" } });
    struct Case {
        std::string_view path;
        std::string expected;
    };
    Case const cases[] = {
        { "/docs/guide", "200 text/html guide" }, { "/docs/other", "200 text/html docs" },
        { "/_nuxt/entry.js", "200 text/javascript run()" }, { "/_nuxt\\entry.js", "200 text/javascript run()" },
        { "/a%20b.js", "200 text/javascript literal" }, { "/font.WOFF2", "200 font/woff2 font" },
        { "/noise", "200 application/octet-stream ?" },
        { "/missing.js", "404 text/plain not found: cached asset /missing.js not found" },
        { "/../active", "404 text/plain not found: cached asset /../active not found" },
        { "/splash.html", "200 text/html <html>splash" }, // always the built-in one
    };
    for (auto const& [path, expected] : cases)
        EXPECT_EQ(get(path), expected) << path;
    EXPECT_THAT(get("/some/route"), HasSubstr("hello")); // the bundle's own index page

    std::filesystem::remove_all(cache_ / "1");
    EXPECT_EQ(get("/docs/guide"), "200 text/html <!DOCTYPE html>built in");
    EXPECT_EQ(bundles_.served_bundle(), std::nullopt);
}

TEST_F(AppProtocolTest, AlwaysServesTheSelfUninstallingServiceWorker)
{
    serve_bundle({ { "sw.js", "other" }, { "assets/sw.js", "asset" } });
    for (auto const path : { "/sw.js", "//sw.js" }) {
        auto const response = protocol_.handle_app_protocol(path);
        EXPECT_EQ(response.status, 200);
        EXPECT_EQ(response.header("Content-Type"), "text/javascript");
        EXPECT_EQ(response.header("Cache-Control"), "no-cache");
        EXPECT_EQ(response.header("Service-Worker-Allowed"), "/");
        EXPECT_THAT(response.body, HasSubstr("unregister()"));
        EXPECT_EQ(response.body.size(), 694) << "callers know the script by its size";
    }
    EXPECT_EQ(get("/assets/sw.js"), "200 text/javascript asset");
}

TEST_F(AppProtocolTest, ACorruptAssetGivesAnEmpty500)
{
    PackedAsset const damaged[] = { { "/index.html", 0, 4, 100 } };
    AssetTable const table(damaged, "what");
    AppProtocol protocol(bundles_, table, log_);
    auto const response = protocol.handle_app_protocol("/");
    EXPECT_EQ(response.status, 500);
    EXPECT_TRUE(response.body.empty() && response.headers.empty());
}

TEST_F(AppProtocolTest, AllBuiltInAssetsDecompress)
{
    AppProtocol protocol(bundles_, built_in_assets(), log_);
    for (auto const page : { "/", "/splash.html" })
        EXPECT_EQ(protocol.handle_app_protocol(page).header("Content-Type"), "text/html") << page;
    for (auto const& asset : built_in_assets().assets())
        EXPECT_EQ(built_in_assets().resolve(asset.path).value().content.size(), asset.size) << asset.path;
}

} // namespace
} // namespace zelvik
