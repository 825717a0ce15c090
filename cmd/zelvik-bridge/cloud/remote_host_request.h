// JSON calls to the cloud that act for this desktop, such as asking for a grant.
#pragma once

#include "cloud/cloud_client.h"

namespace zelvik::cloud {

// The detail of the error for a status outside 200 to 299. That error has Cause::HttpStatus.
struct remoteHostHTTPError {
    int Status = 0;
    std::string Detail; // the cloud's message on one line, at most 240 bytes; may be empty
};

// Sends the JSON body, if there is one, and returns the response's body. Only the context limits the time.
Result<std::string> remoteHostRequest(
    Context const&, CloudAccount const&, std::string method, std::string_view path, std::string body = {});

// The same with the response decoded.
template <class Response>
Result<Response> remoteHostRequest(Context const& context, CloudAccount const& account, std::string method,
    std::string_view path, std::string body = {})
{
    auto const response = TRY(remoteHostRequest(context, account, std::move(method), path, std::move(body)));
    return within("decode response", json::decodeFirst<Response>(response));
}

} // namespace zelvik::cloud
