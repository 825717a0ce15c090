// Checks signatures as the program minisign makes them.
#pragma once

#include "base/result.h"

#include <string>
#include <string_view>

namespace zelvik {

class MinisignKey {
public:
    // The text of a public-key file: a comment, then the key.
    static Result<MinisignKey> parse(std::string_view file);

    // The text of a signature file. Fails unless this key has signed the content, and the file's trusted comment too.
    Result<> verify(std::string_view signature_file, std::string_view content) const;

private:
    std::string id_; // names the key in its signatures
    std::string key_;
};

} // namespace zelvik
