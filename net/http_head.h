// What stands in front of the body of an HTTP/1 message, taken apart to the letter of the standard: whatever two
// readers could understand differently is refused.
#pragma once

#include "net/http.h"

#include <cstdint>

namespace zelvik::http {

constexpr std::size_t maximumHead = 64 << 10;

struct RequestHead {
    Request request; // without body and context
    bool chunked = false;
    std::uint64_t length = 0; // of a body that isn't chunked
    bool expectsContinue = false;
    bool isVersion10 = false;
    bool persistent = false; // the client wants to send another request behind this one
};

struct ResponseHead {
    int status = 0;
    Headers headers;
};

// The text of a head goes up to its blank line and includes it. An error's code() is the status to answer with.
Result<RequestHead> parseRequestHead(std::string_view);
Result<ResponseHead> parseResponseHead(std::string_view);

// The lines around the chunks of a body, without their line breaks. Extensions and trailers are checked and ignored.
Result<std::uint64_t> parseChunkSize(std::string_view line);
Result<> checkTrailer(std::string_view line);

// Whether a header that holds lists, such as "Connection: keep-alive, Upgrade", names the word.
bool lists(Headers const&, std::string_view name, std::string_view word);

// "name: value" with its line break; nothing in either can end the line or the head.
void appendHeader(std::string& head, std::string_view name, std::string_view value);

std::string_view reasonPhrase(int status);

} // namespace zelvik::http
