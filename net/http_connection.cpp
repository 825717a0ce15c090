#include "net/http_connection.h"

#include "base/log.h"
#include "base/text.h"
#include "net/socket_connection.h"

namespace zelvik::http {

namespace {

using namespace std::chrono_literals;

// What a client that is still sending gets to read our last answer.
constexpr auto farewellTime = 5s;

}

// One request's reply on the wire.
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
        auto head = firstLines(status);
        if (mayHaveBody())
            appendHeader(head, "Content-Length", std::to_string(text.size()));
        head += "\r\n";
        (void)deliver({ head, takesBody() ? text : "" });
    }

    Result<> begin(int status) override
    {
        if (started())
            return {};
        connection_.becomeEndless();
        (void)body_.askForIt(); // later the question would stand in the middle of the reply
        persistent_ = persistent_ && !isVersion10_;
        auto head = firstLines(status);
        chunked_ = mayHaveBody() && !isVersion10_;
        if (chunked_)
            appendHeader(head, "Transfer-Encoding", "chunked");
        head += "\r\n";
        streaming_ = takesBody();
        return deliver({ head });
    }

    Result<> write(std::string_view piece) override
    {
        TRY(begin(200));
        if (!streaming_)
            return fail(Error("the reply takes no more", Cause::Closed));
        if (piece.empty()) // as a chunk it would be the last one
            return {};
        if (!chunked_)
            return deliver({ piece });
        return deliver({ fmt::format("{:x}\r\n", piece.size()), piece, "\r\n" });
    }

    Result<std::unique_ptr<Connection>> takeOver() override
    {
        if (started())
            return fail("the reply has begun already");
        status_ = 101;
        persistent_ = false;
        connection_.becomeEndless();
        return std::make_unique<SocketConnection>(connection_.socket_, connection_.input_.takeAll());
    }

    void complete()
    {
        if (streaming_ && chunked_)
            (void)deliver({ "0\r\n\r\n" });
    }

    // The client sees that the rest is missing.
    void breakOff() { persistent_ = false; }

    bool persistent() const { return persistent_; }

private:
    bool mayHaveBody() const { return status_ >= 200 && status_ != 204 && status_ != 304; }
    bool takesBody() const { return mayHaveBody() && !isHead_; }

    std::string firstLines(int status)
    {
        status_ = status;
        persistent_ = persistent_ && body_.canSkip() && !lists(headers, "Connection", "close");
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
        persistent_ = persistent_ && result;
        return result;
    }

    ServedConnection& connection_;
    BodyReader& body_;
    bool const isHead_;
    bool const isVersion10_;
    bool persistent_; // another request may follow
    bool streaming_ = false;
    bool chunked_ = false;
};

ServedConnection::ServedConnection(Socket socket, Log& log, Duration headTime)
    : socket_(std::make_shared<Socket>(std::move(socket)))
    , log_(log)
    , headTime_(headTime)
    , input_(*socket_)
{
}

void ServedConnection::serve(Handler const& handler)
{
    auto firstByte = Context::background().withTimeout(headTime_);
    while (serveNext(handler, firstByte))
        firstByte = Context::background(); // between two requests a client may rest as long as it likes
    socket_->finish(farewellTime);
}

bool ServedConnection::serveNext(Handler const& handler, Context const& firstByte)
{
    auto head = receiveHead(firstByte);
    if (!head) {
        refuse(head.error());
        return false;
    }
    BodyReader body(*head, input_, *socket_);
    SocketReply reply(*this, *head, body);
    auto& request = head->request;
    request.readBody = [&] { return body.next(); };
    request.context = beginRequest();
    handle(handler, request, reply);
    if (!endRequest() || !reply.persistent())
        return false;
    body.skip();
    return body.canSkip();
}

Result<RequestHead> ServedConnection::receiveHead(Context const& firstByte)
{
    for (;;) {
        while (input_.held().starts_with("\r\n")) // some clients end a body with a line break that belongs to nothing
            input_.take(2);
        if (!input_.held().empty())
            break;
        if (!TRY(input_.receive(firstByte)))
            return fail(Error("no further request", Cause::Closed));
    }
    auto const text = TRY(input_.until("\r\n\r\n", maximumHead, firstByte.withTimeout(headTime_)));
    auto head = TRY(parseRequestHead(text));
    input_.take(text.size());
    return head;
}

void ServedConnection::refuse(Error const& error)
{
    if (input_.held().empty()) // nothing was asked
        return;
    int const status = error.is(Cause::HttpStatus) ? error.code()
        : error.is(Cause::Syntax)                  ? 431
        : error.is(Cause::DeadlineExceeded)        ? 408
                                                   : 400;
    RequestHead const unreadable;
    BodyReader body(unreadable, input_, *socket_);
    SocketReply reply(*this, unreadable, body);
    writePlainError(reply, status, error.text());
}

void ServedConnection::handle(Handler const& handler, Request& request, SocketReply& reply)
{
    std::string trouble;
    try {
        handler(request, reply);
        if (!reply.started())
            trouble = "not answered";
    } catch (std::exception const& error) {
        trouble = error.what();
    } catch (...) {
        trouble = "unknown exception";
    }
    if (trouble.empty())
        return reply.complete();

    if (!request.context.cancelled()) // else nobody waits for it
        log_("{} {}: {}", request.method, text::quote(request.path), trouble);
    if (reply.started())
        reply.breakOff();
    else
        writePlainError(reply, 500, "internal server error");
}

Context ServedConnection::beginRequest()
{
    auto const request = std::make_shared<Cancellation>(Context::background());
    std::unique_lock lock(mutex_);
    request_ = request;
    endless_ = false;
    if (clientLeft_)
        request->cancel(); // nobody listens to it yet
    return request->context();
}

void ServedConnection::becomeEndless()
{
    std::unique_lock lock(mutex_);
    endless_ = true;
    auto const ending = stopping_ ? request_ : nullptr;
    lock.unlock();
    if (ending)
        ending->cancel();
}

bool ServedConnection::endRequest()
{
    std::unique_lock lock(mutex_);
    auto const ending = std::exchange(request_, nullptr);
    bool const goesOn = !stopping_;
    if (stopping_) // the client need not know, and may keep the connection for its next request
        socket_->shutdownRead();
    lock.unlock();
    ending->cancel();
    return goesOn;
}

void ServedConnection::clientLeft()
{
    std::unique_lock lock(mutex_);
    clientLeft_ = true;
    auto const ending = request_;
    lock.unlock();
    if (ending)
        ending->cancel();
}

void ServedConnection::stopSoon()
{
    std::unique_lock lock(mutex_);
    stopping_ = true;
    if (!request_)
        socket_->shutdownRead();
    auto const ending = endless_ ? request_ : nullptr;
    lock.unlock();
    if (ending)
        ending->cancel();
}

void ServedConnection::stopNow()
{
    clientLeft();
    socket_->shutdown();
}

} // namespace zelvik::http
