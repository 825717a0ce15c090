/*
 * Exercises the parser, writer and validator of bundle manifests. Parsing and writing are tested
 * against one canonical JSON text, which is either round-tripped or damaged in one place at a
 * time. Validation starts instead from a manifest that the shell accepts, applies a small change
 * per case and compares the start of the reported message. Parsing judges only the form, so a
 * value that validation would refuse, such as the digest "00", still parses here.
 */
#include "web_bundle/bundle_manifest.h"

#include "base/text.h"
#include "common/service_addresses.h"
#include "web_bundle/test_bundle.h"

#include <gmock/gmock.h>

namespace zelvik {
namespace {

// Must match the writer's output byte for byte: the same key order, no white space, and in the
// released text only the quotes escaped, not < or &. The size is 2^64 - 1, the largest value its
// field holds, so a parser that went through a double would not return it intact.
std::string const stored = R"({"schemaVersion":2,"version":"1.4.0","url":"https://bundles.example/a.zip",)"
                           R"("released":"<today> & \"later\"","sourceRevision":"abc","sha256":"00","sizeBytes":)"
                           R"(18446744073709551615,"requirements":{"minimumShellVersion":"1.0.80",)"
                           R"("minimumShellProtocol":1,"maximumShellProtocol":9,"requiredNativeCapabilities":[]}})";

TEST(BundleManifest, RoundTrips)
{
    auto manifest = parse_bundle_manifest(stored);
    ASSERT_TRUE(manifest) << manifest.error().text();
    EXPECT_EQ(manifest->sizeBytes, 18446744073709551615u);
    EXPECT_EQ(write_bundle_manifest(*manifest), stored);

    // White space, unknown keys and a missing list of capabilities make no difference.
    auto const other = text::replaceAll(
        text::replaceAll(stored, R"(,"requiredNativeCapabilities":[])", R"(,"more":[{"version":1}])"), "{", " {\n");
    // The nested version inside the unknown key must not replace the real one. Since writing gives
    // the stored text again, a missing capability list is read as an empty one and written as [].
    manifest = parse_bundle_manifest(other + "\n");
    ASSERT_TRUE(manifest) << manifest.error().text();
    EXPECT_EQ(write_bundle_manifest(*manifest), stored);
}

TEST(BundleManifest, ParsingIsStrict)
{
    struct Case {
        std::string_view what;
        std::string_view with;
    };
    // Integers must fit their field and be written as plain digits: 4294967296 is 2^32, one more
    // than 32 bits hold, and 1e3 is refused although its value is whole. An empty replacement
    // removes a required key. The last three cases are a byte that is not valid UTF-8, extra data
    // after the object and a missing closing brace.
    Case const cases[] = {
        { R"("schemaVersion":2)", R"("schemaVersion":"2")" },
        { R"("schemaVersion":2)", R"("schemaVersion":null)" },
        { R"("schemaVersion":2)", R"("schemaVersion":4294967296)" },
        { R"("schemaVersion":2)", R"("SchemaVersion":2)" },
        { R"("schemaVersion":2)", R"("schemaVersion":2,"schemaVersion":2)" },
        { R"("version":"1.4.0",)", "" },
        { R"("version":"1.4.0")", R"("version":null)" },
        { R"(18446744073709551615)", "-1" },
        { R"(18446744073709551615)", "12.5" },
        { R"(18446744073709551615)", "1e3" },
        { R"(18446744073709551615)", "18446744073709551616" },
        { R"("minimumShellProtocol":1,)", "" },
        { R"([])", "null" },
        { R"([])", "[null]" },
        { R"("abc")", "\"\xff\"" },
        { R"([]}})", "[]}}{}" },
        { R"([]}})", "[]}" },
    };
    for (auto const& [what, with] : cases) {
        auto const changed = text::replaceAll(stored, what, with);
        // Catches a search text that no longer occurs in the stored manifest. The loop would
        // otherwise parse the unchanged text and blame the parser for accepting it.
        ASSERT_NE(changed, stored) << what;
        EXPECT_FALSE(parse_bundle_manifest(changed)) << changed;
    }
    EXPECT_FALSE(parse_bundle_manifest(""));
    EXPECT_THAT(parse_bundle_manifest("[]").error().text(), ::testing::HasSubstr("struct BundleManifest"));
}

TEST(BundleManifest, ValidationReportsTheFirstProblem)
{
    auto const address = [](std::string_view host, std::string_view path) { return fmt::format("{}{}", host, path); };
    std::string const host = "https://" + std::string(TRUSTED_BUNDLE_HOST);
    std::string const outside = "bundle URL is outside the trusted v2 channel";
    std::string const unsafe = "bundle version is not a safe cache identifier";
    std::string const digest = "bundle SHA-256 must be 64 lower-case hexadecimal characters";
    std::string const incomplete = "bundle release metadata is incomplete";

    struct Case {
        std::function<void(BundleManifest&)> change;
        std::string message; // a prefix; empty if the manifest is valid
    };
    // The returned change copies the text, because the outer lambda's parameter is gone by the
    // time the loop runs the change. The helpers below do the same.
    auto const version = [](std::string text) { return [=](BundleManifest& m) { m.version = text; }; };
    // Measured against shell 1.0.80: 1.0.80-rc.1 is older than the release and accepted, whereas
    // 1.0.80+build.7 counts as newer and is refused.
    auto const minimum
        = [](std::string text) { return [=](BundleManifest& m) { m.requirements.minimumShellVersion = text; }; };
    // The shell speaks protocol 2 only. The range 1 to 9 contains it, 1 to 1 ends below it and 3
    // to 4 starts above it. A lower bound of 0 and a reversed range are errors of their own.
    auto const protocol = [](std::uint32_t lowest, std::uint32_t highest) {
        return [=](BundleManifest& m) {
            m.requirements.minimumShellProtocol = lowest;
            m.requirements.maximumShellProtocol = highest;
        };
    };
    auto const capability
        = [](std::string id) { return [=](BundleManifest& m) { m.requirements.requiredNativeCapabilities = { id }; }; };
    // The path is judged after its dot segments are resolved, even if the dots are written as %2e.
    // But %2f is no separator: in v2/%2fa/%2e%2e/%2E./a.zip the two parent steps remove %2fa and
    // then v2, which ends outside. Read as a slash, it would leave the path inside v2.
    auto const url = [](std::string text) { return [=](BundleManifest& m) { m.url = text; }; };

    // Where a case has two faults, the expected message fixes the order of the checks: the schema
    // before the digest, and blank release data before a size of 0.
    Case const cases[] = {
        { [](auto&) {}, "" },
        { [](auto& m) { m.schemaVersion = 3, m.sha256 = "x"; }, "unsupported bundle manifest schema 3" },
        { version("1.4.0-beta_2"), "" },
        { version("..."), "" },
        { version(""), unsafe },
        { version("."), unsafe },
        { version(".."), unsafe },
        { version("v1/2"), unsafe },
        { version("1.0 "), unsafe },
        { version("1,0"), unsafe },
        { version("active"), unsafe }, // the marker files and their temporary files
        { version("active.tmp"), unsafe },
        { version("previous"), unsafe },
        { version("Previous.TMP"), unsafe },
        { version("active.1"), "" },
        { minimum("1.0.80-rc.1"), "" },
        { minimum("1.0.81"), "desktop 1.0.81 or newer is required" },
        { minimum("1.0.80+build.7"), "desktop 1.0.80+build.7 or newer is required" },
        { minimum("v1.0.80"), "invalid minimum shell version: " },
        { protocol(0, 5), "bundle shell protocol range is invalid" },
        { protocol(3, 2), "bundle shell protocol range is invalid" },
        { protocol(1, 1), "desktop shell protocol 2-2 does not overlap required 1-1" },
        { protocol(3, 4), "desktop shell protocol 2-2 does not overlap required 3-4" },
        { protocol(1, 9), "" },
        { capability("desktop.web-bundle.v2"), "" },
        { capability("desktop.web-bundle.v1"), "desktop capability is unavailable: desktop.web-bundle.v1" },
        { capability("DESKTOP.WEB-BUNDLE.V2"), "desktop capability is unavailable: DESKTOP.WEB-BUNDLE.V2" },
        { [](auto& m) { m.released = " \u00a0\n", m.sizeBytes = 0; }, incomplete },
        { [](auto& m) { m.sourceRevision = ""; }, incomplete },
        { [](auto& m) { m.sizeBytes = 0; }, "bundle size must be positive" },
        { [](auto& m) { m.sha256.pop_back(); }, digest },
        { [](auto& m) { m.sha256[0] = 'A'; }, digest },
        { url("no address"), "bundle URL: " },
        { url(address(host, "/desktop-bundle/v2/")), "" },
        { url(address(host, ":8443/desktop-bundle/v2/a.zip?x#y")), "" },
        { url(address(host, "/desktop-bundle/v2//a.zip")), "" },
        { url(address(host, "/desktop-bundle/v2/%2fa/%2e%2e/%2E./a.zip")), outside },
        { url("HTTPS://" + address(host, "/desktop-bundle/v2/a.zip").substr(8)), "" },
        { url(address(host, "/desktop-bundle/v1/a.zip")), outside },
        { url(address(host, "/Desktop-Bundle/v2/a.zip")), outside },
        { url(address(host, "/desktop-bundle/v2/../v1/a.zip")), outside },
        { url(address(host, "/desktop-bundle/v2/%2e%2E/v1/a.zip")), outside },
        { url(address(host, "/desktop-bundle/v2/..\\v1\\a.zip")), outside },
        { url(address(host, "@evil.example/desktop-bundle/v2/a.zip")), outside },
        { url(address(host, ".evil.example/desktop-bundle/v2/a.zip")), outside },
        { url("http://" + address(host, "/desktop-bundle/v2/a.zip").substr(8)), outside },
        { url("ftp://" + address(host, "/desktop-bundle/v2/a.zip").substr(8)), outside },
        { url("file:///desktop-bundle/v2/a.zip"), outside },
    };
    for (auto const& [change, message] : cases) {
        auto manifest = testing::manifest_of("1.4.0", "archive");
        change(manifest);
        auto const valid = validate_bundle_manifest(manifest, "1.0.80");
        auto const actual = valid ? "" : valid.error().text();
        // An empty message needs its own branch, because starts_with("") is true for every text
        // and would let any error pass.
        EXPECT_TRUE(message.empty() ? actual.empty() : actual.starts_with(message))
            << "expected: " << message << "\nactual: " << actual << "\nfor: " << write_bundle_manifest(manifest);
    }
    // The shell's own version is checked as well; 1.0 lacks the third number.
    EXPECT_THAT(validate_bundle_manifest(testing::manifest_of("1", "a"), "1.0").error().text(),
        ::testing::StartsWith("invalid desktop shell version 1.0: "));
}

} // namespace
} // namespace zelvik
