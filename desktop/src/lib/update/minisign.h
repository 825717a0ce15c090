// Verifies minisign signatures.
#pragma once

#include "base/result.h"

#include <string>
#include <string_view>

namespace zelvik {

class MinisignKey {
public:
    // Parses a public-key file: a comment line, then the key.
    static Result<MinisignKey> parse(std::string_view file);

    // Fails unless this key signed both the content and the signature file's trusted comment.
    Result<> verify(std::string_view signature_file, std::string_view content) const;

private:
    std::string id_; // the key ID, repeated in its signatures
    std::string key_;
};

} // namespace zelvik
