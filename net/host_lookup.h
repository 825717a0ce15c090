// The addresses behind a host name.
#pragma once

#include "base/context.h"

#include <string>
#include <vector>

struct sockaddr;

namespace zelvik::http {

// "203.0.113.7" or "2001:db8::1", in the order in which they should be tried; an address gives itself. Ends with the
// context at any moment. A name without an address fails with Cause::NotFound.
Result<std::vector<std::string>> lookUpHost(Context const&, std::string const& host);

std::string addressText(sockaddr const*, std::size_t size);

} // namespace zelvik::http
