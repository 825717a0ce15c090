// The parts of a web address.
#pragma once

#include "base/result.h"

#include <string>
#include <string_view>

namespace zelvik {

struct URL {
    std::string scheme; // in lower case; empty when the text names none
    std::string host;   // without port, and without the brackets of an IPv6 address
    std::string path;   // as written, like the query
    std::string query;  // without its question mark

    // Fails with Cause::Syntax, with a text that doesn't repeat the address.
    static Result<URL> parse(std::string_view text);

    // The first value of a query key, decoded; empty when there is none.
    std::string queryValue(std::string_view key) const;
};

} // namespace zelvik
