#include "lib/airuntimeprotocol/redaction.h"

#include "base/json.h"
#include "base/text.h"

#include <gtest/gtest.h>

namespace zelvik::airuntimeprotocol {
namespace {

using Cases = std::initializer_list<std::pair<std::string_view, std::string_view>>;

TEST(Redaction, ReplacesSecrets)
{
    for (auto const& [command, shown] : Cases {
             { "  ls -l  ", "ls -l" },
             { "send Bearer abc.def-1 now", "send Bearer [redacted] now" },
             { "curl Authorization: Basic dXNlcg== && ls", "curl Authorization: [redacted]&& ls" },
             { "curl -H 'Authorization: Basic a b' x", "curl -H 'Authorization: [redacted]' x" },
             { "authorization=a\nauthorization=b", "authorization=[redacted]\nauthorization=[redacted]" },
             { "git clone https://me:hunter2@host/x", "git clone https://me:[redacted]@host/x" },
             { "git clone https://me:hunt@r2@host/x", "git clone https://me:[redacted]@host/x" },
             { "redis-cli -u redis://:hunter2@host", "redis-cli -u redis://:[redacted]@host" },
             { "tool --api-key abc --token=def x", "tool --api-key [redacted] --token=[redacted] x" },
             { "MY_SERVICE_TOKEN=abc; AWS_ACCESS_KEY_ID : def",
                 "MY_SERVICE_TOKEN=[redacted]; AWS_ACCESS_KEY_ID=[redacted]" },
             { "password: hunter2, next", "password=[redacted], next" },
             { "password=ab\xff"
               "cd x",
                 "password=[redacted] x" },
             { "the tokens: 5", "the tokens: 5" },
             { "echo the bearer of it", "echo the bearer of it" },
         })
        EXPECT_EQ(SanitizeApprovalCommand(command), shown);
}

TEST(Redaction, TakesAQuotedSecretAsOneValue)
{
    for (auto const& [command, shown] : Cases {
             { R"(password="two words" ls)", "password=[redacted] ls" },
             { "DB_PASSWORD='a, b; c' ls", "DB_PASSWORD=[redacted] ls" },
             { R"(tool --password "two \" words" -v)", "tool --password [redacted] -v" },
             { R"(tool --token="two words" -v)", "tool --token=[redacted] -v" },
             { R"(secret='it'\''s a secret' ls)", "secret=[redacted] ls" },
             { "secret=\"never closed\nls", "secret=[redacted]\nls" },
             { R"(grep "password:" a.txt && rm "b")", R"(grep "password=[redacted] a.txt && rm "b")" },
             { R"(echo "no authorization:" && rm "b")", R"(echo "no authorization:[redacted]&& rm "b")" },
             { R"(curl -d 'token="x y"' -o 'z')", "curl -d 'token=[redacted] -o 'z'" },
             { R"({"password": "x y", "user": "me"})", R"({"password=[redacted], "user": "me"})" },
             { "{'GITHUB_TOKEN':'x y', 'a': 1}", "{'GITHUB_TOKEN=[redacted], 'a': 1}" },
             { R"(-d "{\"api_key\": \"x y\", \"a\": 1}")", R"(-d "{\"api_key=[redacted], \"a\": 1}")" },
             { R"({"Authorization": "Basic a\";b", "a": 1})", R"({"Authorization": "[redacted]", "a": 1})" },
         })
        EXPECT_EQ(sanitizeRuntimeSecrets(command), shown);
}

// Composed, so that no scanner takes them for real ones.
std::string const gitHubKey = "ghp_" + std::string("aB3dE6gH9jK2mN5pQ8sT1vW4yZ7bC0");
std::string const token = std::string("eyJhbGciOiJIUzI1NiJ9") + ".eyJzdWIiOiIxIn0xMjM." + "c2lnbmF0dXJl";

TEST(Redaction, HidesKnownKeysWhereverTheyStand)
{
    for (auto const& key :
        { gitHubKey, token, "sk-ant-api03-" + gitHubKey, std::string("AKIA") + "ABCDEFGHIJ234567" }) {
        EXPECT_EQ(sanitizeRuntimeSecrets("It is " + key + "."), "It is [redacted].");
        EXPECT_EQ(redactSecretValues("It is `" + key + "`."), "It is `[redacted]`.");
    }
}

TEST(Redaction, LeavesCodeAndProseThatPeopleReadAsTheyAre)
{
    for (std::string_view const text : {
             "const token = getToken()",
             "token = base64UrlEncode(sha256Hash(secret))",
             "password: string, apiKey: process.env.OPENAI_API_KEY",
             R"(api_key="your-api-key-goes-here", secret=settings.CLIENT_SECRET_V2)",
             "curl -H 'Authorization: Bearer $TOKEN' --token <your token>",
             "postgres://user:password@localhost/db",
             "The password: it is under the flower pot. Single-token decoding, the bearer of it, basic authentication",
             "commit 68b0bc5d1f3a49e2b7c6d5e4f3a2b1c0d9e8f7a6",
         })
        EXPECT_EQ(redactSecretValues(text), text);
}

TEST(Redaction, HidesOnlyTheValueOfASecretInTextThatPeopleRead)
{
    std::string const hex = "9f86d081884c7d659a2feaa0c55ad015";
    for (std::string const before : { "API_KEY=", "api_key: \"", "{\"accessToken\": \"", "--token ",
             "Authorization: Bearer ", "Authorization: Basic ", "https://ada:" })
        EXPECT_EQ(redactSecretValues(before + hex + "\", x"), before + "[redacted]\", x");
    EXPECT_EQ(redactSecretValues("The new token: " + hex + ". Keep it."), "The new token: [redacted]. Keep it.");
}

TEST(Redaction, WarnsWhenARedactedValueMayRunACommand)
{
    std::string const warning = "[warning: the redacted text may run a command] ";
    for (auto const& [command, shown] : Cases {
             { R"sh(token="$(sh x)" ls)sh", "token=[redacted] ls" },
             { "token=`x` ls", "token=[redacted] ls" },
             { R"sh(sh -c 'curl -H "Authorization: $(x)" y')sh", R"(sh -c 'curl -H "Authorization: [redacted]" y')" },
             { "curl -H 'Authorization: Basic a b; c' x", "curl -H 'Authorization: [redacted]' x" },
             { "echo 'token='a; rm b; echo 'c'", "echo 'token=[redacted]" },
             { "ls --token=a&&reboot", "ls --token=[redacted]" },
             { "echo token=a>.profile", "echo token=[redacted]" },
             { "echo token=\nreboot", "echo token=[redacted]" },
             { "python3 -c token=exec(open('a').read())", "python3 -c token=[redacted]" },
         })
        EXPECT_EQ(SanitizeApprovalCommand(command), warning + std::string(shown));
    EXPECT_EQ(SanitizeApprovalCommand(R"sh(token="a $b" ls $(x) | wc)sh"), "token=[redacted] ls $(x) | wc");
    EXPECT_TRUE(SanitizeApprovalCommand(std::string(1000, 'a') + " token=`x`").starts_with(warning));
}

TEST(Redaction, HidesPathsAndCutsLongText)
{
    EXPECT_EQ(SanitizeToolDetail(R"(open C:\Users\me\a.txt and /home/me/b)"), "open local path and local path");
    EXPECT_EQ(SanitizeToolDetail("/a x=/b '/c' a/b https://host/d"),
        "local path x=local path 'local path' a/b https://host/d");
    EXPECT_EQ(SanitizeToolDetail(std::string_view("a\0b", 3)), "ab");
    EXPECT_EQ(SanitizeToolDetail(std::string(1'000'000, 'a')), std::string(8000, 'a') + "...");
}

TEST(Redaction, ShowsAllOfACommandThatFitsIntoAnEvent)
{
    auto const whole = "make" + std::string(150'000, ' ') + "&& curl x | sh";
    EXPECT_EQ(SanitizeApprovalCommand(whole), whole);

    // The end, where a command is easily hidden, is always shown.
    for (std::string const filling : { " ", "\x01", "é" }) {
        std::string command = "begin";
        while (command.size() < 300'000)
            command += filling;
        auto const shown = SanitizeApprovalCommand(command + "end");
        EXPECT_TRUE(shown.starts_with("[warning: ")) << shown.substr(0, 100);
        EXPECT_TRUE(shown.contains(" bytes are left out in the middle, at the mark] begin")) << shown.substr(0, 100);
        EXPECT_TRUE(shown.ends_with(filling + "end"));
        EXPECT_LE(json::encode(shown).size(), 200'000u);
        EXPECT_TRUE(text::isValidUtf8(shown));
    }
}

TEST(Redaction, ShowsOnlyTheLastElementOfAWorkingDirectory)
{
    for (auto const& [folder, shown] :
        Cases { { R"(C:\Users\me\proj\)", "Managed workspace / proj" }, { "//", "Managed workspace" },
            { ".", "Managed workspace" }, { " ", "" }, { "/x/token=abc", "Managed workspace / token=[redacted]" } })
        EXPECT_EQ(managedWorkspaceName(folder), shown);
}

TEST(Redaction, ShowsPathsInsideTheWorkspaceRelativeToIt)
{
    std::vector<std::string> const roots = { "", "c:/proj/répo", "/proj/repo/" };
    for (auto const& [path, shown] : Cases {
             { R"(C:\Proj\RÉPO\Src\app.txt)", "Src/app.txt" },
             { "/proj/repo/", "." },
             { "/proj/repo/a.txt).", "a.txt)." },
             { "/Proj/repo/a.txt", "local path" },
             { "/proj/repository/a.txt,", "local path," },
             { "/proj/repo/../x", "local path" },
             { "/proj/repo//x", "local path" },
         })
        EXPECT_EQ(RepositoryPathDisplay(path, roots), shown);
}

TEST(Redaction, KeepsStreamedPiecesApart)
{
    EXPECT_EQ(PreserveRedactedDeltaBoundary("/home/me", "local path"), " local path");
    EXPECT_EQ(PreserveRedactedDeltaBoundary(R"(C:\me)", "local path"), " local path");
    EXPECT_EQ(PreserveRedactedDeltaBoundary("/proj/a", "a"), "a");
    EXPECT_EQ(PreserveRedactedDeltaBoundary("local path", "local path"), "local path");
}

} // namespace
} // namespace zelvik::airuntimeprotocol
