// What arrives on an HTTP connection: heads, and the bodies between them.
#pragma once

#include "net/http_head.h"
#include "platform/socket.h"

namespace zelvik::http {

// Bytes that were received and not used yet. It holds no memory worth mentioning while nothing arrives.
class Input {
public:
    explicit Input(Socket& socket)
        : socket_(socket)
    {
    }

    std::string_view held() const { return std::string_view(buffer_).substr(begin_); }
    void take(std::size_t count);
    std::string takeAll();

    // Waits for more behind what is held. False at the end of what the peer sends.
    Result<bool> receive(Context const& = Context::background());

    // The text up to a delimiter and with it, still held. Longer text fails with Cause::Syntax, a connection that ends
    // before it with Cause::Closed.
    Result<std::string_view> until(
        std::string_view delimiter, std::size_t limit, Context const& = Context::background());

private:
    Socket& socket_;
    std::string buffer_;
    std::size_t begin_ = 0; // what stands before it is used
};

// One request's body, which may be read in part or not at all.
class BodyReader {
public:
    BodyReader(RequestHead const&, Input&, Socket&);

    Result<std::string> next(); // the next bytes; nothing at the end
    Result<> askForIt();        // tells a client that waits for it to send; next() does so by itself

    // Whether what is left of it can be read past without much ado. If not, the connection can serve no other request.
    bool canSkip() const;
    void skip();

private:
    Result<std::string> readPiece();
    Result<> beginChunk();

    Input& input_;
    Socket& socket_;
    bool const chunked_;
    std::uint64_t left_; // of the body, or of the chunk that is being read
    bool awaited_;       // the client sends it only when told so
    bool ended_;
    bool failed_ = false;
};

} // namespace zelvik::http
