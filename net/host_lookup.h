// DNS lookup that can be cancelled.
#pragma once

#include "base/context.h"

#include <string>
#include <vector>

struct sockaddr;

namespace zelvik::http {

// Returns addresses such as "203.0.113.7" or "2001:db8::1" in the order to try them; an IP address returns itself.
// Returns as soon as the context ends. An unknown name fails with Cause::NotFound.
Result<std::vector<std::string>> lookUpHost(Context const&, std::string const& host);

std::string addressText(sockaddr const*, std::size_t size);

} // namespace zelvik::http
