/*
 * Feeds typical tool output through each kind of sanitising and compares the exact result. Half of
 * the work is showing what must not change: code, links, routes, system paths and the form of
 * JSON. The other cases cover secrets, paths and the limits.
 */
#include "services/airuntime/provider_text.h"

#include <gtest/gtest.h>

namespace zelvik::airuntime {
namespace {

using Cases = std::initializer_list<std::pair<std::string_view, std::string_view>>;

// Both roots are the same folder, once as Windows writes it and once as WSL does.
airuntimeprotocol::ExecutionRequest requestInWorkspace()
{
    airuntimeprotocol::ExecutionRequest request;
    request.WorkingDirectory = "C:/Users/Me/Repo";
    request.NativeWorkingDirectory = "/mnt/c/Users/Me/Repo";
    return request;
}

constexpr std::string_view key = "9f86d081884c7d659a2feaa0c55ad015";

TEST(ProviderText, AnAnswerArrivesAsItWasWritten)
{
    std::string const answer = R"(See [Watering rota](/documents/12) and `/etc/hosts`.

```js
// the clock
const token = getToken() /* not a / b */
app.get("/api/clock", (request) => a / b)
```

| a | C:\Program Files\x |)";
    // Longer than the 16,000 bytes that other texts get, yet below the 100,000 of an answer, so it
    // must come through whole.
    std::string const longAnswer = answer + std::string(50'000, 'x');
    for (auto const& text : { answer, longAnswer }) {
        EXPECT_EQ(sanitizeAnswer(text, requestInWorkspace()), text);
        EXPECT_EQ(sanitizeDeltaForWorkspace(text, requestInWorkspace()), text);
    }
}

TEST(ProviderText, HidesValuesThatLookLikeSecrets)
{
    EXPECT_EQ(sanitizeText(fmt::format(" token: {} ", key)), "token: [redacted]");
    EXPECT_EQ(sanitizeTextKeepingPaths(fmt::format("TOKEN={} in /a", key)), "TOKEN=[redacted] in /a");
    EXPECT_EQ(sanitizeAnswer(fmt::format("API_KEY={}", key), requestInWorkspace()), "API_KEY=[redacted]");
    // The same short password stays here and is hidden by sanitizeOutput() on the next line.
    EXPECT_EQ(sanitizeText("password: abc"), "password: abc");
    EXPECT_EQ(sanitizeOutput("password: abc, Bearer abc"), "password=[redacted], Bearer [redacted]");
}

TEST(ProviderText, ShortensPathsOfTheWorkspaceAndOfUsersFolders)
{
    // The root itself is shown as ".", so the sentence ending in its path ends in "..". A path
    // that climbs out through "/../" no longer counts as part of the workspace. The last two cases
    // must stay as they are: system paths, other drives' folders and addresses.
    for (auto const& [text, shown] : Cases {
             { R"(see c:\users\me\repo\src\app.txt.)", "see src/app.txt." },
             { "(/mnt/c/Users/Me/Repo/a) in /mnt/c/Users/Me/Repo.", "(a) in .." },
             { "C:/Users/Me/Repo/../x or (/home/ada/x)", "local path or (local path)" },
             { "`/Users/ada/x`, `/mnt/d/Users/Ada/x` and /root/x", "`local path`, `local path` and local path" },
             { "/etc/passwd, /mnt/data, /homes/x, D:/src/x", "/etc/passwd, /mnt/data, /homes/x, D:/src/x" },
             { "https://host/home/x and a/home/b", "https://host/home/x and a/home/b" },
         })
        EXPECT_EQ(sanitizeTextForWorkspace(text, requestInWorkspace()), shown);
    // The path ends at the space, so the division after it survives.
    EXPECT_EQ(sanitizeText("C:/Users/Me/Repo/a / b"), "local path / b");
}

TEST(ProviderText, KeepsTheWhiteSpaceOfStreamedPieces)
{
    for (auto const& [delta, shown] : Cases {
             { "/home/x", " local path" },
             { "see /home/x\n", "see local path\n" },
             { " / ", " / " },
         })
        EXPECT_EQ(sanitizeDeltaForWorkspace(delta, requestInWorkspace()), shown);
}

TEST(ProviderText, BoundsByCharactersOrBytes)
{
    std::string umlauts;
    for (int i = 0; i < 8001; ++i)
        umlauts += "ü";
    // Each "ü" takes two bytes, so dropping one leaves 8000 characters.
    EXPECT_EQ(sanitizeText(umlauts), umlauts.substr(2));
    // The "x" shifts the cut into the middle of a "ü": 1 + 15,999 bytes make 16,000, and 15,999 is
    // odd.
    EXPECT_EQ(sanitizeText("x" + umlauts, TextLimit::Bytes), "x" + umlauts.substr(0, 15'999));
    // The length is given because a plain literal would end at the NUL.
    EXPECT_EQ(sanitizeDeltaForWorkspace(std::string_view("a\0b", 3), {}), "ab");
    EXPECT_EQ(sanitizeAnswer(std::string(300'000, 'x'), {}).size(), 100'000u) << "more than an event can hold";
}

TEST(ProviderText, KeepsStructuredOutputValid)
{
    auto const sanitize = [](std::string json) { return sanitizeStructuredOutput({ json }, requestInWorkspace()); };
    EXPECT_EQ(sanitize(R"({"b":["token: token2", "<c:/users/me/repo/a>", 1.50, null], "a": "see \"/home/x\""})"),
        R"({"b":["token: token2","<a>",1.50,null],"a":"see \"local path\""})");
    auto const page = R"({"html":"<style>/* wide */</style><p>GET /api/clock<br/>"})";
    EXPECT_EQ(sanitize(page), page);
    // Above both text limits, since a cut would lose the closing quote.
    std::string const longText = "\"" + std::string(20'000, 'a') + "\"";
    EXPECT_EQ(sanitize(longText), longText);
}

} // namespace
} // namespace zelvik::airuntime
