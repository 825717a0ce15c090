// Decides which URLs may be fetched for an assistant. This computer and private networks are refused, because a web
// page could direct the assistant to them.
#pragma once

#include "base/result.h"

#include <string>

namespace zelvik {

// Checks only the text. The caller must also check every address of the host with WebAddressSafe(), and connect to no
// other.
Result<> WebURLSafe(std::string const& url);

// Takes an IP address, such as "127.0.0.1" or "::1".
Result<> WebAddressSafe(std::string const& address);

// "localhost" or a loopback address.
bool isLoopbackHost(std::string const& host);

} // namespace zelvik
