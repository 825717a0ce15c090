/*
 * Checks a fixed key and signature against the content they were made for, then against altered
 * forms of each. Each alteration is aimed at one check in the verifier, and the exact error text
 * shows that this check, not an earlier one, refused it.
 */
#include "lib/update/minisign.h"

#include "base/text.h"

#include <gtest/gtest.h>

namespace zelvik {
namespace {

// Made with the program itself, from the content "the package\n".
constexpr std::string_view key_file = "untrusted comment: minisign public key 44DBD06D1CBB9147\n"
                                      "RWRHkbscbdDbRNgvSfQBUDYGZDh4HtPzswPe4eiWVIRaVMWWbOLMDdB6\n";
constexpr std::string_view signature_file
    = "untrusted comment: signature from minisign secret key\n"
      "RURHkbscbdDbRN2wYuLbikSJtDRp3vhU0lcBUinn65zPSaUO5bJZBfEVn/a4pftwzY4fiMX9Lcs1ILOr/nZK8892lKH6fMUCbgQ=\n"
      "trusted comment: Zelvik 1.0.81\n"
      "qyVdcJ7mh9drsEDxxKR/BZNPzACeQ8TQNEU9looAxl1xeH4OCpL4JjVEPQd0qWI/J+ONVDo4weLUsujGCJRWBg==\n";

TEST(Minisign, AcceptsWhatItsKeyHasSigned)
{
    auto const key = MinisignKey::parse(key_file).value();
    EXPECT_TRUE(key.verify(signature_file, "the package\n"));
    // The line endings aren't signed, so a signature file converted to CRLF must still pass.
    EXPECT_TRUE(key.verify(text::replaceAll(std::string(signature_file), "\n", "\r\n"), "the package\n"));
}

TEST(Minisign, RefusesEverythingElse)
{
    auto const key = MinisignKey::parse(key_file).value();
    // Only the final newline is missing, which is enough to change the digest.
    EXPECT_EQ(key.verify(signature_file, "the package").error().text(), "signature: it does not match");

    struct Change {
        std::string_view what;
        std::string_view with;
        std::string_view error;
    };
    // Each pair is replaced in the signature file while the content stays right. The first alters
    // only the trusted comment, so the content's signature still holds and the second signature
    // has to catch it. In the next, 16 characters stand for 12 bytes, so the last one lies beyond
    // the 10 bytes of tag and ID.
    for (auto const& [what, with, error] : std::initializer_list<Change> {
             { "Zelvik 1.0.81", "Zelvik 9.9.99", "signature: it does not match" },
             { "RURHkbscbdDbRN2w", "RURHkbscbdDbRN2x", "signature: it does not match" },
             { "RURHkbsc", "RURIkbsc", "signature: made with another key" },
             { "RURHkbsc", "RWRHkbsc", "signature: of an unsupported kind" }, // over the content, not its digest
             { "RURHkbsc", "!", "signature: not valid base64" },
             { "trusted comment: Zelvik", "comment: Zelvik", "signature: not a minisign signature" },
         })
        EXPECT_EQ(key.verify(text::replaceAll(std::string(signature_file), what, with), "the package\n").error().text(),
            error);
    EXPECT_FALSE(key.verify("", ""));

    // An empty file, one cut off four characters into the key line, and one with four lines
    // instead of two.
    for (auto const file : { std::string_view(), key_file.substr(0, 60), signature_file })
        EXPECT_FALSE(MinisignKey::parse(file)) << file;
}

} // namespace
} // namespace zelvik
