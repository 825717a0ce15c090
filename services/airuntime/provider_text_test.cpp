#include "services/airuntime/provider_text.h"

#include <gtest/gtest.h>

namespace zelvik::airuntime {
namespace {

using Cases = std::initializer_list<std::pair<std::string_view, std::string_view>>;

airuntimeprotocol::ExecutionRequest requestInWorkspace()
{
    airuntimeprotocol::ExecutionRequest request;
    request.WorkingDirectory = "C:/Users/Me/Repo";
    request.NativeWorkingDirectory = "/mnt/c/Users/Me/Repo";
    return request;
}

TEST(ProviderText, RedactsWhatIsAssignedToASecretName)
{
    for (auto const& [text, shown] : Cases {
             { " token: abc ", "token=[redacted]" },
             { "API_KEY = abc, and more", "API_KEY=[redacted], and more" },
             { "GITHUB_TOKEN=ghp_1 and access-token: 2", "GITHUB_TOKEN=[redacted] and access-token=[redacted]" },
             { R"({"password": "two words", "user": "me"})", R"({"password=[redacted], "user": "me"})" },
             { "single-token decoding, the bearer of it, primary_key=True",
                 "single-token decoding, the bearer of it, primary_key=True" },
         }) {
        EXPECT_EQ(sanitizeText(text), shown);
        EXPECT_EQ(sanitizeTextKeepingPaths(text), shown);
    }
}

TEST(ProviderText, ShowsPathsRelativeToTheWorkspace)
{
    for (auto const& [text, shown] : Cases {
             { R"(see c:\users\me\repo\src\app.txt.)", "see src/app.txt." },
             { "(/mnt/c/Users/Me/Repo/a) in /mnt/c/Users/Me/Repo", "(a) in ." },
             { "C:/Users/Me/Repo/../x or (/etc/passwd)", "local path or (local path)" },
             { "https://host/path and a/b", "https://host/path and a/b" },
         })
        EXPECT_EQ(sanitizeTextForWorkspace(text, requestInWorkspace()), shown);
    EXPECT_EQ(sanitizeText("C:/Users/Me/Repo/a / b"), "local path local path b");
    EXPECT_EQ(sanitizeTextKeepingPaths(" /a/b "), "/a/b");
}

TEST(ProviderText, KeepsTheWhiteSpaceOfStreamedPieces)
{
    for (auto const& [delta, shown] : Cases {
             { "/tmp/x", " local path" },
             { "see /tmp/x\n", "see local path\n" },
             { " ", " " },
         })
        EXPECT_EQ(sanitizeDeltaForWorkspace(delta, requestInWorkspace()), shown);
}

TEST(ProviderText, BoundsByCharactersOrBytes)
{
    std::string umlauts;
    for (int i = 0; i < 8001; ++i)
        umlauts += "ü";
    EXPECT_EQ(sanitizeText(umlauts), umlauts.substr(2));
    EXPECT_EQ(sanitizeText("x" + umlauts, TextLimit::Bytes), "x" + umlauts.substr(0, 15'999));
    EXPECT_EQ(sanitizeDeltaForWorkspace(std::string_view("a\0b", 3), {}, TextLimit::Bytes), "ab");
}

TEST(ProviderText, KeepsStructuredOutputValid)
{
    auto const sanitize = [](std::string json) { return sanitizeStructuredOutput({ json }, requestInWorkspace()); };
    EXPECT_EQ(sanitize(R"({"b":["token: abc", "<c:/users/me/repo/a>", 1.50, null], "a": "see \"/home/x\""})"),
        R"({"b":["token=[redacted]","<a>",1.50,null],"a":"see \"local path\""})");
    auto const page = R"({"html":"<style>/* wide */</style><p>GET /api/clock<br/>"})";
    EXPECT_EQ(sanitize(page), page);
    std::string const longText = "\"" + std::string(20'000, 'a') + "\"";
    EXPECT_EQ(sanitize(longText), longText);
}

} // namespace
} // namespace zelvik::airuntime
