// Strict parsing of HTTP/1 start lines and headers. Anything that two parsers could interpret differently is refused.
#pragma once

#include "net/http.h"

#include <cstdint>

namespace zelvik::http {

constexpr std::size_t maxHeadSize = 64 << 10;

struct RequestHead {
    Request request; // without body and context
    bool chunked = false;
    std::uint64_t length = 0; // of a body that isn't chunked
    bool expectsContinue = false;
    bool isVersion10 = false;
    bool persistent = false; // keep-alive
};

struct ResponseHead {
    int status = 0;
    Headers headers;
};

// The text includes the final empty line. An error's code() is the status to respond with.
Result<RequestHead> parseRequestHead(std::string_view);
Result<ResponseHead> parseResponseHead(std::string_view);

// The lines around the chunks of a body, without their line breaks. Extensions and trailers are checked and ignored.
Result<std::uint64_t> parseChunkSize(std::string_view line);
Result<> checkTrailer(std::string_view line);

// Whether a list header, such as "Connection: keep-alive, Upgrade", contains the token.
bool headerHasToken(Headers const&, std::string_view name, std::string_view token);

// Appends "name: value" and a line break. Control characters become spaces, which prevents header injection.
void appendHeader(std::string& head, std::string_view name, std::string_view value);

std::string_view reasonPhrase(int status);

} // namespace zelvik::http
