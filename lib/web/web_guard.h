// Which addresses of the public web may be fetched for an assistant. Nothing on this computer or in its private network
// is: a page could otherwise send an assistant there.
#pragma once

#include "base/result.h"

#include <string>

namespace zelvik {

// Judges the text alone. Whoever connects must also ask WebAddressSafe about every address that the host name stands
// for, and connect to no other.
Result<> WebURLSafe(std::string const& url);

// For "127.0.0.1" or "::1".
Result<> WebAddressSafe(std::string const& address);

} // namespace zelvik
