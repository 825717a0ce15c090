#include "providers/attachments.h"

#include "testing/cloud.h"
#include "testing/error_text.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>

namespace zelvik::providers {
namespace {

using airuntimeprotocol::AttachmentRef;
using testing::errorText;

struct Attachments : ::testing::Test {
    Attachments()
    {
        offer(12, "image/png");
        cloud.script("/download", { .body = "picture" });
    }

    void offer(int id, std::string const& contentType, std::string const& url = {})
    {
        cloud.script("/file/12/url",
            { .body = json::encode(json::Object { { "ID", id }, { "Name", "a.png" }, { "ContentType", contentType },
                  { "URL", url.empty() ? cloud.base() + "/download" : url } }) });
    }

    std::string failure(AttachmentRef const& reference = { .ID = "12", .Kind = "image" })
    {
        return errorText(loader.load(Context::background(), reference));
    }

    testing::TemporaryHome home;
    testing::Cloud cloud;
    ConfigStore config { home / "config.json",
        { .api_base = " " + cloud.base() + "/ ", .access_token = cloud.token + std::string("\n") } };
    managedAttachmentLoader const loader { config, home / "staged" };
};

TEST_F(Attachments, AreDownloadedWithoutCredentialsAndStaged)
{
    auto const file
        = loader.load(Context::background(), { .ID = "file:12", .Kind = "image", .ContentType = "IMAGE/PNG" }).value();
    EXPECT_EQ(file.bytes, "picture");
    EXPECT_EQ(file.mediaType, "image/png");
    EXPECT_EQ(file.path, home / "staged/95c72af8f8d825a0174a5d9fc42357d44e76f754b0c2dd1425a73a65f26f11da.png");
    EXPECT_EQ(readFile(file.path).value(), "picture");
    EXPECT_EQ(std::filesystem::status(file.path).permissions(), std::filesystem::perms(0600));

    EXPECT_EQ(cloud.requests("/file/12/url").at(0).headers.get("Authorization"), "Bearer " + cloud.token);
    EXPECT_FALSE(cloud.requests("/download").at(0).headers.has("Authorization"));
}

TEST_F(Attachments, TakeTheTypeOfTheContentWhenTheCloudNamesNone)
{
    offer(12, "");
    EXPECT_EQ(failure(), "attachment content type is invalid");
    cloud.script("/download", { .body = "%PDF-1.7 …" });
    auto const file = loader.load(Context::background(), { .ID = "12", .Kind = "pdf" }).value();
    EXPECT_EQ(file.mediaType, "application/pdf");
    EXPECT_EQ(file.path.extension(), ".pdf");
}

TEST_F(Attachments, RefuseWhatTheCloudDoesNotConfirm)
{
    EXPECT_EQ(failure({ .ID = "12", .Kind = "image", .ContentType = "image/gif" }), "attachment metadata changed");
    offer(12, "application/pdf");
    EXPECT_EQ(failure(), "attachment content type is invalid");
    offer(13, "image/png");
    EXPECT_EQ(failure(), "attachment metadata is invalid");
    cloud.script("/file/12/url", { .status = 404 });
    EXPECT_EQ(failure(), "attachment metadata was rejected");
    offer(12, "image/png", "http://files.example/12");
    EXPECT_EQ(failure(), "attachment URL must use HTTPS");

    ASSERT_TRUE(config.change([](Config& changed) { changed.access_token = " "; }));
    auto const asked = cloud.requests().size();
    EXPECT_EQ(failure(), "sign in to Zelvik before using cloud attachments");
    EXPECT_EQ(cloud.requests().size(), asked);
    EXPECT_FALSE(std::filesystem::exists(home / "staged"));
}

TEST_F(Attachments, RefuseBadDownloads)
{
    struct {
        testing::Cloud::Script download;
        std::string_view error;
    } const cases[] = {
        { { .status = 302 }, "attachment download was rejected" },
        { { .body = "" }, "attachment exceeds the supported size" },
        { { .body = std::string((32 << 20) + 1, 'x') }, "attachment exceeds the supported size" },
        { { .body = "half a picture", .sent = testing::Cloud::Script::Half }, "attachment download failed" },
        { { .body = std::string(32 << 20, 'x') }, "" },
    };
    for (auto const& [download, error] : cases) {
        cloud.script("/download", download);
        EXPECT_EQ(failure(), error) << download.body.size();
    }
}

TEST(AttachmentReference, NamesTheCloudsFile)
{
    for (auto const* id : { "file:12", "file-12", "asset:12", " 12 ", "file:file-asset:12" })
        EXPECT_EQ(managedAttachmentFileID(id).value_or(0), 12u) << id;
    for (auto const* id : { "", "0", "-1", "12x", "file-file:12", "file:file:12", "99999999999999999999" })
        EXPECT_EQ(errorText(managedAttachmentFileID(id)), "attachment reference is invalid") << id;
}

TEST(AttachmentURL, MustBeEncryptedOutsideADevelopmentCloud)
{
    struct {
        std::string url;
        std::string base;
        std::string_view error;
    } const cases[] = {
        { "https://files.example/1", "https://cloud.example", "" },
        { "http://LOCALHOST:9/1", "http://localhost:3000/api", "" },
        { "http://127.0.0.1/1", "http://127.0.0.1:3000", "" },
        { "http://127.0.0.1/1", "http://localhost", "attachment URL must use HTTPS" },
        { "http://cloud.example/1", "http://cloud.example", "attachment URL must use HTTPS" },
        { "file:///etc/passwd", "", "attachment URL is invalid" },
        { "https://me:secret@files.example/1", "", "attachment URL is invalid" },
        { "https://@files.example/1", "", "attachment URL is invalid" },
    };
    for (auto const& [url, base, error] : cases)
        EXPECT_EQ(errorText(validateManagedAttachmentURL(url, base)), error) << url;
}

} // namespace
} // namespace zelvik::providers
