// A parsed URL.
#pragma once

#include "base/result.h"

#include <string>
#include <string_view>

namespace zelvik {

struct URL {
    std::string scheme;   // lowercase; empty if there is none
    std::string host;     // without port, and without the brackets of an IPv6 address
    bool hasUser = false; // as in "user:password@host"
    std::string path;     // as written, like the query
    std::string query;    // without its question mark

    // Fails with Cause::Syntax. The message does not contain the URL.
    static Result<URL> parse(std::string_view text);

    // The first value of a query key, decoded; empty when there is none.
    std::string queryValue(std::string_view key) const;
};

} // namespace zelvik
