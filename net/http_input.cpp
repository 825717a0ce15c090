/*
 * Turns the bytes of a socket into lines and into pieces of a request body. Input appends what it
 * receives to one buffer and marks consumed bytes with an offset, so a view from buffered() or
 * until() holds just until the next receive() or take(). BodyReader reads through such an Input:
 * next() calls readPiece(), which answers a client waiting for "100 Continue", opens a chunk if
 * none is in progress and hands out what is buffered. After a failure the position in the body is
 * unknown, so further calls of next() fail too.
 */
#include "net/http_input.h"

#include <algorithm>

namespace zelvik::http {

void Input::take(std::size_t count)
{
    begin_ += count;
    // The rest stays in place, which saves moving it on each call; receive() drops the consumed
    // bytes later.
    if (begin_ < buffer_.size())
        return;
    begin_ = 0;
    if (buffer_.capacity() > 4096)
        buffer_ = {};
    else
        buffer_.clear();
}

std::string Input::takeAll()
{
    // A copy, because take() may clear the buffer under the view.
    std::string all(buffered());
    take(all.size());
    return all;
}

Result<bool> Input::receive(Context const& context)
{
    // On the stack, so that an idle connection keeps no buffer.
    char bytes[16 << 10];
    auto const count = TRY(socket_.read(bytes, sizeof bytes, context));
    // Done after the read, so that a failed one leaves the buffer and its offset as they were.
    buffer_.erase(0, std::exchange(begin_, 0));
    buffer_.append(bytes, count);
    return count > 0;
}

Result<std::string_view> Input::until(std::string_view delimiter, std::size_t limit, Context const& context)
{
    for (std::size_t searched = 0;;) {
        auto const text = buffered().substr(0, limit);
        if (auto const at = text.find(delimiter, searched); at != std::string_view::npos)
            return text.substr(0, at + delimiter.size());
        // The limit includes the delimiter: with a limit of 2, "\r\n" passes and "ab" fails
        // without waiting for more.
        if (text.size() == limit)
            return fail(Error("the line is too long", Cause::Syntax));
        // A delimiter can arrive in two parts, so its possible beginning is searched again. With
        // "ab\r" buffered and "\r\n" wanted, the next search starts at 2.
        searched = text.size() - std::min(text.size(), delimiter.size() - 1);
        if (!TRY(receive(context)))
            return fail(Error("the connection ended too early", Cause::Closed));
    }
}

BodyReader::BodyReader(RequestHead const& head, Input& input, Socket& socket, Duration timeout)
    : input_(input)
    , socket_(socket)
    , timeout_(timeout)
    , chunked_(head.chunked)
    , remaining_(head.length)
    , expectsContinue_(head.expectsContinue)
    , ended_(!head.chunked && head.length == 0)
{
}

Result<std::string> BodyReader::next()
{
    if (failed_)
        return fail("the rest of the body can't be read");
    auto piece = readPiece();
    failed_ = !piece;
    return piece;
}

Result<> BodyReader::sendContinue()
{
    // A client that already sent part of the body isn't waiting. The flag is cleared in either
    // case.
    if (std::exchange(expectsContinue_, false) && input_.buffered().empty())
        return socket_.write({ "HTTP/1.1 100 Continue\r\n\r\n" });
    return {};
}

Result<std::string> BodyReader::readPiece()
{
    TRY(sendContinue());
    if (chunked_ && !ended_ && remaining_ == 0)
        TRY(beginChunk());
    if (ended_)
        return "";
    if (input_.buffered().empty() && !TRY(input_.receive(waiting())))
        return fail(Error("the client left before the end of the body", Cause::Closed));

    // Bytes beyond remaining_ belong to the next chunk or request and stay in the input.
    std::string piece(input_.buffered().substr(0, remaining_));
    input_.take(piece.size());
    remaining_ -= piece.size();
    // Consumed along with the chunk's last piece, so that the next call finds a size line.
    if (remaining_ == 0 && chunked_)
        input_.take(TRY(within("after a chunk", input_.until("\r\n", 2, waiting()))).size());
    ended_ = remaining_ == 0 && !chunked_;
    return piece;
}

Result<> BodyReader::beginChunk()
{
    auto const line = TRY(within("chunk size", input_.until("\r\n", 4096, waiting())));
    remaining_ = TRY(parseChunkSize(line.substr(0, line.size() - 2)));
    // Not earlier, because line is a view into the buffer.
    input_.take(line.size());

    // The last chunk is followed by any number of trailers and an empty line.
    for (std::size_t trailerLimit = maxHeadSize; remaining_ == 0 && !ended_;) {
        auto const trailer = TRY(within("trailer", input_.until("\r\n", trailerLimit, waiting())));
        TRY(checkTrailer(trailer.substr(0, trailer.size() - 2)));
        ended_ = trailer.size() == 2;
        // All trailers share one limit. It can't wrap, because until() returns no more than the
        // limit it was given.
        trailerLimit -= trailer.size();
        input_.take(trailer.size());
    }
    return {};
}

bool BodyReader::canSkip() const
{
    // The rest of a chunked body has no known length, and a client still waiting for "100
    // Continue" may send the body or a new request.
    return !failed_ && (ended_ || (!chunked_ && !expectsContinue_ && remaining_ <= 256 << 10));
}

void BodyReader::skip()
{
    // A failed next() makes canSkip() false and so ends the loop.
    while (!ended_ && canSkip())
        (void)next();
}

} // namespace zelvik::http
