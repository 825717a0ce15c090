// Buffered input of an HTTP connection, and request bodies.
#pragma once

#include "net/http_head.h"
#include "platform/socket.h"

namespace zelvik::http {

// Bytes that were received but not consumed yet. Uses almost no memory while the connection is idle.
class Input {
public:
    explicit Input(Socket& socket)
        : socket_(socket)
    {
    }

    std::string_view buffered() const { return std::string_view(buffer_).substr(begin_); }
    void take(std::size_t count);
    std::string takeAll();

    // Waits for more bytes and appends them. Returns false at the end of the stream.
    Result<bool> receive(Context const& = Context::background());

    // Returns the text up to and including a delimiter, without consuming it. Fails with Cause::Syntax over the limit,
    // and with Cause::Closed if the connection ends first.
    Result<std::string_view> until(
        std::string_view delimiter, std::size_t limit, Context const& = Context::background());

private:
    Socket& socket_;
    std::string buffer_;
    std::size_t begin_ = 0; // the bytes before it are consumed
};

// One request's body, which may be read in part or not at all. Reading fails when nothing arrives for the timeout.
class BodyReader {
public:
    BodyReader(RequestHead const&, Input&, Socket&, Duration timeout);

    Result<std::string> next(); // the next bytes; empty at the end
    Result<> sendContinue();    // sends "100 Continue" if the client expects it; next() does so too

    // Whether the rest is small enough to skip. If not, the connection can't be reused.
    bool canSkip() const;
    void skip();

private:
    Result<std::string> readPiece();
    Result<> beginChunk();
    Context waiting() const { return Context::background().withTimeout(timeout_); }

    Input& input_;
    Socket& socket_;
    Duration const timeout_;
    bool const chunked_;
    std::uint64_t remaining_; // of the body, or of the chunk that is being read
    bool expectsContinue_;    // the client waits for "100 Continue"
    bool ended_;
    bool failed_ = false;
};

} // namespace zelvik::http
