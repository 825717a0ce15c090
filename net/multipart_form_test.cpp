/*
 * Posts forms to a loopback server that echoes them, and compares the reply with a body written
 * out by hand. Redirects show that the same body can be read a second time, and a file that
 * shrinks after it was added shows that a short read becomes an error instead of a short body.
 */
#include "net/multipart_form.h"

#include "base/crypto.h"
#include "base/log.h"
#include "base/text.h"
#include "net/http_server.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>
#include <thread>

namespace zelvik::http {
namespace {

// Echoes the body, with "BOUNDARY" in place of the boundary. The path "/307" redirects with that status.
void echo(Request& request, Reply& reply)
{
    auto const body = request.body().value_or("");
    if (request.path != "/") {
        reply.headers.set("Location", "/");
        return reply.send(std::stoi(request.path.substr(1)), "");
    }
    // The boundary is made of hex digits and holds no '=', so the split gives the fixed prefix and
    // then the boundary.
    auto const type = text::split(request.headers.get("Content-Type"), '=');
    reply.send(200, type[0] == "multipart/form-data; boundary" ? text::replaceAll(body, type[1], "BOUNDARY") : body);
}

class MultipartFormTest : public ::testing::Test {
protected:
    // Ends serve(); without this the destructor of `serving`, which runs next, would wait for its
    // thread forever.
    ~MultipartFormTest() override { server->shutdown({}); }

    Result<ClientResponse> post(MultipartForm form, std::string_view path = "/")
    {
        ClientRequest request { .method = "POST", .url = fmt::format("http://127.0.0.1:{}{}", server->port(), path) };
        // The form is the function's own copy, so a test can post the same form several times.
        std::move(form).moveInto(request);
        return send(Context::background(), request);
    }

    testing::TemporaryHome const home;
    std::unique_ptr<Server> const server = Server::listen(0, echo, silentLog()).value();
    std::jthread const serving { [this] { (void)server->serve(); } };
};

TEST_F(MultipartFormTest, SendsFieldsAndFilesInOrderAndAgainAfterARedirect)
{
    auto const content = crypto::randomBytes(300'001).value();
    ASSERT_TRUE(createFile(home / "a\"\r\nb.wav", content, Access::Private));
    auto form = MultipartForm::create().value();
    form.addField("empty", "");
    ASSERT_TRUE(form.addFile("disk", home / "a\"\r\nb.wav"));
    form.addFile("memory", "m.txt", "text");

    auto const expected
        = "--BOUNDARY\r\nContent-Disposition: form-data; name=\"empty\"\r\n\r\n\r\n"
          "--BOUNDARY\r\nContent-Disposition: form-data; name=\"disk\"; filename=\"a%22%0D%0Ab.wav\"\r\n"
          "Content-Type: application/octet-stream\r\n\r\n"
        + content
        + "\r\n--BOUNDARY\r\nContent-Disposition: form-data; name=\"memory\"; filename=\"m.txt\"\r\n"
          "Content-Type: application/octet-stream\r\n\r\ntext\r\n--BOUNDARY--\r\n";
    EXPECT_TRUE(post(form).value().body == expected);
    // Status 307 keeps the method and the body, so the file is read again from offset 0.
    EXPECT_TRUE(post(form, "/307").value().body == expected);
    // Status 303 turns the request into a GET without a body, so there is nothing to echo.
    EXPECT_EQ(post(form, "/303").value().body, "");
}

TEST_F(MultipartFormTest, AMissingOrTruncatedFileIsAnError)
{
    auto form = MultipartForm::create().value();
    EXPECT_FALSE(form.addFile("file", home / "missing"));
    // A directory exists but has no file size to report, so it is refused when it is added.
    EXPECT_FALSE(form.addFile("file", home.path()));

    ASSERT_TRUE(createFile(home / "file", std::string(200'000, 'x'), Access::Private));
    ASSERT_TRUE(form.addFile("file", home / "file"));
    // The form keeps the size of 200,000 bytes that it took in addFile(), so reading beyond the
    // remaining 100,000 fails.
    std::filesystem::resize_file(home / "file", 100'000);
    EXPECT_THAT(post(form).error().text(), ::testing::HasSubstr("truncated"));
}

} // namespace
} // namespace zelvik::http
