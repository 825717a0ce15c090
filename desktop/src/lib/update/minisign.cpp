/*
 * Checks that a file was signed with a given minisign key. Parsing the key keeps its ID and raw
 * bytes; verifying then splits the signature file into lines, compares the ID and tests two
 * signatures with the same key. The first covers a digest of the content, and the second covers
 * the first together with the trusted comment.
 */
#include "lib/update/minisign.h"

#include "base/crypto.h"
#include "base/text.h"

#include <sodium.h>

namespace zelvik {

namespace {

constexpr std::size_t id_size = 8;

// Trimming first keeps a final newline from adding an empty line, which would upset the line
// counts that the callers check. Files with CRLF endings give the same lines.
std::vector<std::string_view> lines_of(std::string_view file)
{
    std::vector<std::string_view> lines;
    for (auto const line : text::split(text::trim(file), '\n'))
        lines.push_back(text::trimRight(line, "\r"));
    return lines;
}

// A base64 line: a two-letter algorithm tag, the key ID, and the key or signature.
struct EncodedLine {
    std::string kind;
    std::string id;
    std::string bytes;

    static Result<EncodedLine> parse(std::string_view line)
    {
        auto const all = TRY(crypto::decodeBase64(line));
        // The tag and ID take 10 bytes. Exactly 10 pass and leave `bytes` empty, so the key's
        // length is checked separately.
        if (all.size() < 2 + id_size)
            return fail("it is cut short");
        return EncodedLine { all.substr(0, 2), all.substr(2, id_size), all.substr(2 + id_size) };
    }
};

// The unkeyed 64-byte BLAKE2b hash that "ED" signatures are made over.
std::string digest_of(std::string_view content)
{
    std::string digest(crypto_generichash_BYTES_MAX, '\0');
    crypto_generichash(reinterpret_cast<unsigned char*>(digest.data()), digest.size(),
        reinterpret_cast<unsigned char const*>(content.data()), content.size(), nullptr, 0);
    return digest;
}

} // namespace

Result<MinisignKey> MinisignKey::parse(std::string_view file)
{
    auto const lines = lines_of(file);
    // The last line is decoded before the lines are counted, so bad base64 is reported as such.
    auto const packed = TRY(within("public key", EncodedLine::parse(lines.back())));
    if (lines.size() != 2 || packed.kind != "Ed" || packed.bytes.size() != crypto_sign_PUBLICKEYBYTES)
        return fail("public key: not a minisign key");
    MinisignKey key;
    key.id_ = packed.id;
    key.key_ = packed.bytes;
    return key;
}

Result<> MinisignKey::verify(std::string_view signature_file, std::string_view content) const
{
    constexpr std::string_view trusted = "trusted comment: ";
    auto const lines = lines_of(signature_file);
    if (lines.size() != 4 || !lines[2].starts_with(trusted))
        return fail("signature: not a minisign signature");
    auto const signature = TRY(within("signature", EncodedLine::parse(lines[1])));
    auto const global_signature = TRY(within("signature", crypto::decodeBase64(lines[3])));
    if (signature.kind != "ED")
        return fail("signature: of an unsupported kind");
    if (signature.id != id_)
        return fail("signature: made with another key");
    // The second signature covers the raw bytes of the first, followed by the comment without its
    // prefix.
    if (!crypto::verify(key_, digest_of(content), signature.bytes)
        || !crypto::verify(key_, signature.bytes + std::string(lines[2].substr(trusted.size())), global_signature))
        return fail("signature: it does not match");
    return {};
}

} // namespace zelvik
