// Passes HTTP requests on to another server, as a reverse proxy does.
#pragma once

#include "net/http.h"

namespace zelvik::gateway {

// Sends the request to the URL with the request's own query, and its response back. Both bodies are passed on while
// they arrive and never held in memory whole. No redirect is followed and nothing is decompressed. Without a response
// in time the client gets 502. A timeout of 0 means none. Another user's server on this computer gets nothing.
void forwardRequest(http::Request&, http::Reply&, std::string url, Duration timeout);

std::string escapePath(std::string_view path); // for a URL

} // namespace zelvik::gateway
