#include "core/sanitize.h"

#include <gtest/gtest.h>

namespace zelvik {
namespace {

using namespace std::literals;

TEST(Sanitize, RemovesSecretsAndPaths)
{
    struct Case {
        std::string_view text;
        std::string_view safe;
    };
    Case const cases[] = {
        // Secrets
        { "bad Token=abc123, retry", "bad Token=[redacted], retry" },
        { "api-key : x;apikey=y api_key=z", "api-key=[redacted];apikey=[redacted] api_key=[redacted]" },
        { "OPENAI_API_KEY=sk-1 access_token: eyJ.x", "OPENAI_API_KEY=[redacted] access_token=[redacted]" },
        { "AWS_ACCESS_KEY_ID=AKIA my-credentials=a GITHUB_PAT=b",
            "AWS_ACCESS_KEY_ID=[redacted] my-credentials=[redacted] GITHUB_PAT=[redacted]" },
        { "password=a\xFF\xFE"
          "b c",
            "password=[redacted] c" },
        { R"({"access_token":"a b","accessToken":"c","d":1})",
            R"({"access_token=[redacted],"accessToken=[redacted],"d":1})" },
        { "< Authorization: Bearer a.b", "< Authorization: [redacted]" },
        { "git push https://ada:hunter2@host/x", "git push https://ada:[redacted]@host/x" },
        { "tool --api-key abc --access-token=d -v", "tool --api-key [redacted] --access-token=[redacted] -v" },
        { "bearer abcdef is invalid, single-token decoding", "bearer [redacted] is invalid, single-token decoding" },
        { "tokens: 12, monkey=1, keyboard: de", "tokens: 12, monkey=1, keyboard: de" },

        // Paths
        { R"(open C:\Users\me\a.txt: denied)", "open local path denied" },
        { "open /home/me/a.txt: denied", "open local path denied" },
        { "/tmp/x", "local path" },
        { R"(folder="/srv/a b" (/etc/x) a/b/c)", R"(folder="local path b" (local path a/b/c)" },
        { "GET https://example.com/a/b?c=/d failed", "GET https://example.com/a/b?c=local path failed" },

        // White space and NULs
        { "\n text\0 with NULs \t"sv, "text with NULs" },
        { "", "" },
    };
    for (auto const& [text, safe] : cases)
        EXPECT_EQ(sanitizeManagedDiagnostic(text), safe);
}

TEST(Sanitize, TruncatesLongText)
{
    EXPECT_EQ(sanitizeManagedDiagnostic(std::string(1000, 'x')), std::string(1000, 'x'));
    EXPECT_EQ(sanitizeManagedDiagnostic(std::string(1500, 'x')), std::string(1000, 'x') + "...");
    EXPECT_EQ(sanitizeManagedDiagnostic(std::string(999, 'x') + "\u00e9"), std::string(999, 'x') + "...")
        << "never splits a character";
}

TEST(Sanitize, PathologicalInputTakesLinearTime)
{
    // These would take exponential time in a backtracking matcher.
    for (auto const* piece : { "a_", "/a", "token ", "api_key" }) {
        std::string text;
        while (text.size() < 200'000)
            text += piece;
        EXPECT_LE(sanitizeManagedDiagnostic(text).size(), 1003u) << piece;
    }
}

} // namespace
} // namespace zelvik
