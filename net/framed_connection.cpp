#include "net/framed_connection.h"

#include "base/crypto.h"
#include "base/text.h"

#include <algorithm>

namespace zelvik::http {

namespace {

using namespace std::chrono_literals;

constexpr auto closeTimeout = 5s;

constexpr int protocolError = 1002;
constexpr int noCode = 1005;
constexpr int invalidText = 1007;
constexpr int tooLong = 1009;

bool isValidCloseCode(int closeCode)
{
    return (closeCode >= 1000 && closeCode <= 1003) || (closeCode >= 1007 && closeCode <= 1014)
        || (closeCode >= 3000 && closeCode < 5000);
}

}

FramedConnection::FramedConnection(Role role, std::unique_ptr<Connection> connection, WebSocketOptions options)
    : role_(role)
    , options_(options)
    , connection_(std::move(connection))
{
    connection_->setWriteTimeout(options.sendTimeout);
}

Result<WebSocket::Message> FramedConnection::receive(Context const& context)
{
    for (;;) {
        auto const frame = TRY(nextFrame(context));
        auto payload = takePayload(frame);
        switch (frame.opcode) {
        case Opcode::Ping:
            (void)send(Opcode::Pong, payload);
            continue;
        case Opcode::Pong:
            continue;
        case Opcode::Close:
            return fail(handleClose(payload));
        case Opcode::Text:
        case Opcode::Binary:
            message_ = { frame.opcode == Opcode::Binary, std::move(payload) };
            break;
        case Opcode::Continuation:
            message_->data += payload;
        }
        if (!frame.last)
            continue;
        auto const message = std::exchange(message_, std::nullopt);
        if (!message->binary && !text::isValidUtf8(message->data))
            TRY(failConnection(invalidText, "the text is no valid UTF-8"));
        return *message;
    }
}

// Reads until the next frame's payload is complete.
Result<Frame> FramedConnection::nextFrame(Context const& context)
{
    for (;;) {
        if (closeError_)
            return fail(*closeError_);
        auto const frame = parseFrame(received_);
        if (!frame)
            TRY(failConnection(protocolError, frame.error().text()));
        if (*frame) {
            TRY(check(**frame));
            if (received_.size() - (*frame)->headerSize >= (*frame)->length)
                return **frame;
        }

        char bytes[16 << 10];
        auto const count = connection_->read(bytes, sizeof bytes, context);
        if (!count && context.ended())
            return fail(count.error());
        if (count.value_or(0) == 0)
            return fail(closeError_.emplace("the peer has left", Cause::Closed));
        received_.append(bytes, *count);
    }
}

Result<> FramedConnection::check(Frame const& frame)
{
    if (frame.key.has_value() != (role_ == Role::Server))
        return failConnection(protocolError, "only a client masks its frames");
    if (frame.isControl())
        return {};
    if ((frame.opcode == Opcode::Continuation) != message_.has_value())
        return failConnection(protocolError, "the parts of the message are out of order");
    if (frame.length > options_.messageLimit - (message_ ? message_->data.size() : 0))
        return failConnection(tooLong, "the message is too long");
    return {};
}

std::string FramedConnection::takePayload(Frame const& frame)
{
    auto payload = received_.substr(frame.headerSize, frame.length);
    received_.erase(0, frame.headerSize + payload.size());
    if (received_.empty())
        received_.shrink_to_fit(); // the connection may now be idle for hours
    if (frame.key)
        mask(payload, *frame.key);
    return payload;
}

Error FramedConnection::handleClose(std::string_view payload)
{
    auto const byte = [&](std::size_t at) { return static_cast<unsigned char>(payload[at]); };
    int const code = payload.size() < 2 ? noCode : byte(0) << 8 | byte(1);
    auto const reason = payload.substr(std::min<std::size_t>(2, payload.size()));
    if (payload.empty())
        close(0, "");
    else
        close(!isValidCloseCode(code) ? protocolError : !text::isValidUtf8(reason) ? invalidText : code, "");
    return closeError_.emplace(
        fmt::format("the peer closed with {} {}", code, text::quote(reason)), Cause::Closed, code);
}

// Closes the connection and returns the reason as an error.
Result<> FramedConnection::failConnection(int code, std::string_view reason)
{
    close(code, reason);
    return fail(closeError_.emplace(std::string(reason), Cause::Closed, code));
}

Result<> FramedConnection::send(Opcode opcode, std::string_view payload)
{
    std::unique_lock lock(mutex_);
    sendFinished_.wait(lock, [&] { return !sending_; });
    if (closed_)
        return fail(Error("the connection is closed", Cause::Closed));
    sending_ = true;
    lock.unlock();
    auto written = writeFrame(opcode, payload);
    if (!written) // a partial frame may have been sent, so the connection is unusable
        connection_->close();
    lock.lock();
    sending_ = false;
    closed_ = !written;
    sendFinished_.notify_all();
    return written;
}

void FramedConnection::close(int code, std::string_view reason)
{
    std::string payload;
    if (code != 0) {
        payload = { static_cast<char>(code >> 8), static_cast<char>(code) };
        payload += text::firstBytes(reason, 123);
    }
    std::unique_lock lock(mutex_);
    if (!sendFinished_.wait_for(lock, closeTimeout, [&] { return !sending_; })) // the peer is not reading
        return connection_->close();
    if (std::exchange(closed_, true))
        return;
    connection_->setWriteTimeout(std::min<Duration>(options_.sendTimeout, closeTimeout));
    (void)writeFrame(Opcode::Close, payload);
    connection_->finish();
}

Result<> FramedConnection::writeFrame(Opcode opcode, std::string_view payload)
{
    std::optional<MaskingKey> key;
    if (role_ == Role::Client)
        TRY(crypto::randomBytes(MaskingKey().size())).copy(key.emplace().data(), MaskingKey().size());
    return connection_->write(encodeFrame(opcode, payload, key));
}

} // namespace zelvik::http
