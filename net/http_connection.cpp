/*
 * Serves one client connection in a loop: it reads a request head, runs the handler with a reply
 * that writes straight to the socket, and skips what is left of the body so that the next head
 * starts at the right byte. The reply settles on the way whether the connection can persist, and
 * the loop ends when it can't, when a head is refused or when the server stops. Threads that
 * report a disconnect or a stop share the fields under the mutex with the serving thread. A
 * request that may have callbacks is cancelled after unlocking, because cancel() can run them.
 */
#include "net/http_connection.h"

#include "base/log.h"
#include "base/text.h"
#include "net/socket_connection.h"

namespace zelvik::http {

namespace {

using namespace std::chrono_literals;

// How long a client that is still sending gets to read our last response.
constexpr auto lingerTimeout = 5s;

}

// Writes the reply to one request to the socket.
class ServedConnection::SocketReply final : public Reply {
public:
    SocketReply(ServedConnection& connection, RequestHead const& head, BodyReader& body)
        : connection_(connection)
        , body_(body)
        , isHead_(head.request.method == "HEAD")
        , isVersion10_(head.isVersion10)
        , persistent_(head.persistent)
    {
    }

    void send(int status, std::string_view text) override
    {
        if (started())
            return;
        // Comes first because it stores the status that mayHaveBody() and sendsBody() read. A HEAD
        // request for a text of 5 bytes gets "Content-Length: 5" and no text.
        auto head = formatHead(status);
        if (mayHaveBody())
            appendHeader(head, "Content-Length", std::to_string(text.size()));
        head += "\r\n";
        (void)deliver({ head, sendsBody() ? text : "" });
    }

    Result<> begin(int status) override
    {
        if (started())
            return {};
        connection_.markStreaming();
        if (isEventStream()) // other streams have no timeout: a media player may pause a download
            connection_.socket_->setWriteTimeout(connection_.eventWriteTimeout_);
        (void)body_.sendContinue(); // "100 Continue" can't be sent once the response has begun
        // HTTP/1.0 knows no chunks, so there the closing connection marks the end of the body.
        // This must be settled before formatHead(), which tells the client.
        persistent_ = persistent_ && !isVersion10_;
        auto head = formatHead(status);
        chunked_ = mayHaveBody() && !isVersion10_;
        if (chunked_)
            appendHeader(head, "Transfer-Encoding", "chunked");
        head += "\r\n";
        streaming_ = sendsBody();
        return deliver({ head });
    }

    Result<> write(std::string_view piece) override
    {
        TRY(begin(200));
        if (!streaming_)
            return fail(Error("the reply takes no more", Cause::Closed));
        if (piece.empty()) // an empty chunk would end the body
            return {};
        if (!chunked_)
            return deliver({ piece });
        // The size is hexadecimal: 26 bytes go out as "1a", a line break, the bytes and another
        // line break.
        return deliver({ fmt::format("{:x}\r\n", piece.size()), piece, "\r\n" });
    }

    Result<std::unique_ptr<Connection>> takeOver() override
    {
        if (started())
            return fail("the reply has begun already");
        status_ = 101;
        persistent_ = false;
        connection_.markStreaming();
        // Bytes that arrived behind the request head are already in input_ and must go along,
        // since the socket won't deliver them again.
        return std::make_unique<SocketConnection>(connection_.socket_, connection_.input_.takeAll());
    }

    // Closes without the final chunk.
    void abort() override
    {
        persistent_ = false;
        // Matters for a handler that aborts and then returns normally: complete() must not end the
        // body as if it were whole.
        aborted_ = true;
    }

    void complete()
    {
        if (streaming_ && chunked_ && !aborted_)
            (void)deliver({ "0\r\n\r\n" });
        if (isEventStream())
            connection_.socket_->setWriteTimeout({}); // none for the next request
    }

    bool persistent() const { return persistent_; }

private:
    bool isEventStream() const { return headers.get("Content-Type").starts_with("text/event-stream"); }
    bool mayHaveBody() const { return status_ >= 200 && status_ != 204 && status_ != 304; }
    bool sendsBody() const { return mayHaveBody() && !isHead_; }

    // Settles persistent_ before the headers are written, because the Connection header depends on
    // it. The handler's own length and encoding headers are dropped, as send() and begin() add
    // those that match the body. A "Connection: close" from the handler is left out of the loop
    // and added once at the end.
    std::string formatHead(int status)
    {
        status_ = status;
        persistent_ = persistent_ && body_.canSkip() && !headerHasToken(headers, "Connection", "close");
        std::string head;
        head.reserve(1024);
        fmt::format_to(std::back_inserter(head), "HTTP/1.1 {} {}\r\n", status, reasonPhrase(status));
        for (auto const& [name, value] : headers) {
            if (!text::equalsIgnoringCase(name, "Content-Length")
                && !text::equalsIgnoringCase(name, "Transfer-Encoding")
                && (persistent_ || !text::equalsIgnoringCase(name, "Connection")))
                appendHeader(head, name, value);
        }
        if (!persistent_)
            appendHeader(head, "Connection", "close");
        return head;
    }

    Result<> deliver(std::initializer_list<std::string_view> pieces)
    {
        auto result = connection_.socket_->write(pieces);
        if (!result) {
            // A part of it may have been sent, so nothing can follow. Later writes now fail without waiting.
            persistent_ = false;
            connection_.socket_->shutdown();
        }
        return result;
    }

    ServedConnection& connection_;
    BodyReader& body_;
    bool const isHead_;
    bool const isVersion10_;
    bool persistent_; // another request may follow
    bool streaming_ = false;
    bool chunked_ = false;
    bool aborted_ = false;
};

ServedConnection::ServedConnection(
    Socket socket, Log& log, Duration headerTimeout, Duration eventWriteTimeout, Duration bodyTimeout)
    : socket_(std::make_shared<Socket>(std::move(socket)))
    , log_(log)
    , headerTimeout_(headerTimeout)
    , eventWriteTimeout_(eventWriteTimeout)
    , bodyTimeout_(bodyTimeout)
    , input_(*socket_)
{
}

void ServedConnection::serve(Handler const& handler)
{
    auto firstByte = Context::background().withTimeout(headerTimeout_);
    while (serveNext(handler, firstByte))
        firstByte = Context::background(); // no idle timeout between requests
    socket_->finish(lingerTimeout);
}

bool ServedConnection::serveNext(Handler const& handler, Context const& firstByte)
{
    auto head = receiveHead(firstByte);
    if (!head) {
        refuse(head.error());
        return false;
    }
    BodyReader body(*head, input_, *socket_, bodyTimeout_);
    SocketReply reply(*this, *head, body);
    auto& request = head->request;
    request.readBody = [&] { return body.next(); };
    request.context = beginRequest();
    handle(handler, request, reply);
    // endRequest() stands first so that it also runs when the reply isn't persistent.
    if (!endRequest() || !reply.persistent())
        return false;
    body.skip();
    return body.canSkip();
}

Result<RequestHead> ServedConnection::receiveHead(Context const& firstByte)
{
    for (;;) {
        while (input_.buffered().starts_with("\r\n")) // some clients send an extra line break after a body
            input_.take(2);
        if (!input_.buffered().empty() && input_.buffered() != "\r") // its "\n" may not have arrived yet
            break;
        if (!TRY(input_.receive(firstByte)))
            return fail(Error("no further request", Cause::Closed));
    }
    auto const text = TRY(input_.until("\r\n\r\n", maxHeadSize, firstByte.withTimeout(headerTimeout_)));
    auto head = TRY(parseRequestHead(text));
    // A head that was refused stays in the buffer, which shows refuse() that there is a request to
    // answer.
    input_.take(text.size());
    return head;
}

void ServedConnection::refuse(Error const& error)
{
    if (input_.buffered().empty()) // no request was received
        return;
    // Refusals by parseRequestHead() carry their own status, so Cause::Syntax can only stem from
    // reading the input; it is answered as a head that is too large.
    int const status = error.is(Cause::HttpStatus) ? error.code()
        : error.is(Cause::Syntax)                  ? 431
        : error.is(Cause::DeadlineExceeded)        ? 408
                                                   : 400;
    RequestHead const emptyHead;
    BodyReader body(emptyHead, input_, *socket_, bodyTimeout_);
    SocketReply reply(*this, emptyHead, body);
    writePlainError(reply, status, error.text());
}

void ServedConnection::handle(Handler const& handler, Request& request, SocketReply& reply)
{
    std::string failure;
    try {
        handler(request, reply);
        if (!reply.started())
            failure = "not answered";
    } catch (std::exception const& error) {
        failure = error.what();
    } catch (...) {
        failure = "unknown exception";
    }
    if (failure.empty())
        return reply.complete();

    bool const isCutOff = request.context.cancelled(); // the client is gone, or the server stops
    if (!isCutOff)
        log_("{} {}: {}", request.method, text::quote(request.path), failure);
    // A status that has been sent can't become 500 any more, so the body is left unfinished and
    // the connection closes.
    if (reply.started() || isCutOff)
        reply.abort();
    else
        writePlainError(reply, 500, "internal server error");
}

Context ServedConnection::beginRequest()
{
    auto const request = std::make_shared<Cancellation>(Context::background());
    std::unique_lock lock(mutex_);
    request_ = request;
    isStream_ = false;
    // disconnected_ is never reset, so a request that was still buffered when the client left
    // starts out cancelled.
    if (disconnected_)
        request->cancel(); // safe under the lock: it has no callbacks yet
    return request->context();
}

// Together with stopGracefully() this covers both orders: a stream that began before the stop is
// cancelled there, one that begins after it is cancelled here.
void ServedConnection::markStreaming()
{
    std::unique_lock lock(mutex_);
    isStream_ = true;
    auto const toCancel = stopping_ ? request_ : nullptr;
    lock.unlock();
    if (toCancel)
        toCancel->cancel();
}

// Needs a preceding beginRequest(), as request_ is used without a null check. Cancelling a
// finished request tells work that still holds its context to end.
bool ServedConnection::endRequest()
{
    std::unique_lock lock(mutex_);
    auto const toCancel = std::exchange(request_, nullptr);
    bool const keepOpen = !stopping_;
    if (stopping_) // don't wait for a client that keeps the connection open
        socket_->shutdownRead();
    lock.unlock();
    toCancel->cancel();
    return keepOpen;
}

void ServedConnection::onDisconnect()
{
    std::unique_lock lock(mutex_);
    disconnected_ = true;
    auto const toCancel = request_;
    lock.unlock();
    if (toCancel)
        toCancel->cancel();
}

void ServedConnection::stopGracefully()
{
    std::unique_lock lock(mutex_);
    stopping_ = true;
    // Without a current request the serving thread may be waiting for a head, and this ends the
    // wait. During a request endRequest() does it instead, so that the handler can still read the
    // body.
    if (!request_)
        socket_->shutdownRead();
    auto const toCancel = isStream_ ? request_ : nullptr;
    lock.unlock();
    if (toCancel)
        toCancel->cancel();
}

void ServedConnection::stopNow()
{
    // Comes before the shutdown, so that handle() sees a handler whose write then fails as cut off
    // and doesn't log it.
    onDisconnect();
    socket_->shutdown();
}

} // namespace zelvik::http
