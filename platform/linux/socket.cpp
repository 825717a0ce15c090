#include "platform/socket.h"

#include "platform/linux/context_poll.h"
#include "platform/linux/system_error.h"

#include <arpa/inet.h>
#include <array>
#include <atomic>
#include <fcntl.h>
#include <netinet/tcp.h>
#include <sched.h>
#include <sys/socket.h>
#include <sys/uio.h>
#include <sys/un.h>

namespace zelvik {

namespace {

sockaddr_in loopback(int port)
{
    return { .sin_family = AF_INET, .sin_port = htons(std::uint16_t(port)), .sin_addr = { htonl(INADDR_LOOPBACK) } };
}

// Small messages are sent immediately. Accepted connections inherit the option.
void disableNagle(int descriptor)
{
    int const on = 1;
    setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

Error connectionError()
{
    switch (errno) {
    case EPIPE:
    case ECONNRESET:
    case ENOTCONN:
        return Error("the other end has closed the connection", Cause::Closed);
    case EAGAIN:
        return Error("the other end takes nothing", Cause::DeadlineExceeded);
    default:
        return systemError(errno);
    }
}

} // namespace

Socket::~Socket()
{
    if (descriptor_ >= 0)
        close(descriptor_);
}

Result<Socket> Socket::connect(Context const& context, std::string const& address, int port)
{
    sockaddr_in target = loopback(port);
    if (address != "localhost" && inet_pton(AF_INET, address.c_str(), &target.sin_addr) != 1)
        return fail("not an IPv4 address");

    Socket connection(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    int const descriptor = connection.descriptor_;
    if (descriptor < 0)
        return failSystem("connect");
    if (::connect(descriptor, reinterpret_cast<sockaddr*>(&target), sizeof target) != 0) {
        if (errno != EINPROGRESS)
            return failSystem("connect");
        pollfd writable { descriptor, POLLOUT, 0 };
        if (ContextPoll(context).wait({ &writable, 1 }) == ContextPoll::Outcome::ContextEnded)
            return fail(context.check().error().within("connect"));
        socklen_t size = sizeof errno;
        getsockopt(descriptor, SOL_SOCKET, SO_ERROR, &errno, &size);
        if (errno != 0)
            return failSystem("connect");
    }
    fcntl(descriptor, F_SETFL, fcntl(descriptor, F_GETFL) & ~O_NONBLOCK);
    disableNagle(descriptor);
    return connection;
}

// Spins briefly, yielding the CPU, and reads what arrives. Sleeping and waking up between the requests of a busy client
// takes longer than handling them. Only one thread spins at a time: with many connections the CPUs are busy anyway.
static std::optional<std::size_t> spinRead(int descriptor, char* buffer, std::size_t size)
{
    static std::atomic_flag spinning;
    if (spinning.test_and_set(std::memory_order_acquire))
        return {};
    auto const end = SteadyClock::now() + std::chrono::microseconds(50);
    ssize_t count = 0;
    do {
        count = recv(descriptor, buffer, size, MSG_DONTWAIT);
    } while (count < 0 && errno == EAGAIN && sched_yield() == 0 && SteadyClock::now() < end);
    spinning.clear(std::memory_order_release);
    return count < 0 ? std::nullopt : std::optional(std::size_t(count));
}

Result<std::size_t> Socket::read(char* buffer, std::size_t size, Context const& context)
{
    bool const mayBlock = !context.deadline() && !context.stopToken().stop_possible();
    if (auto const count = mayBlock ? spinRead(descriptor_, buffer, size) : std::nullopt)
        return *count;

    std::optional<ContextPoll> poll;
    for (;;) {
        // Checked before reading, because a context may end when the peer has sent its last bytes and left.
        bool const ended = context.ended();
        if (auto const count = recv(descriptor_, buffer, size, mayBlock ? 0 : MSG_DONTWAIT); count >= 0)
            return std::size_t(count);
        if (errno == EINTR)
            continue;
        if (errno != EAGAIN)
            return fail(connectionError());
        if (ended)
            return fail(context.check().error());
        if (!poll)
            poll.emplace(context);
        pollfd readable { descriptor_, POLLIN, 0 };
        poll->wait({ &readable, 1 });
    }
}

Result<> Socket::write(std::initializer_list<std::string_view> pieces)
{
    std::array<iovec, 4> parts;
    std::size_t count = 0;
    for (auto const piece : pieces) {
        if (!piece.empty())
            parts.at(count++) = { const_cast<char*>(piece.data()), piece.size() };
    }
    msghdr message { .msg_iov = parts.data(), .msg_iovlen = count };
    while (message.msg_iovlen > 0) {
        auto const sent = sendmsg(descriptor_, &message, MSG_NOSIGNAL);
        if (sent < 0 && errno == EINTR)
            continue;
        if (sent < 0)
            return fail(connectionError());
        auto left = std::size_t(sent);
        for (; message.msg_iovlen > 0 && left >= message.msg_iov->iov_len; ++message.msg_iov, --message.msg_iovlen)
            left -= message.msg_iov->iov_len;
        if (message.msg_iovlen > 0) {
            message.msg_iov->iov_base = static_cast<char*>(message.msg_iov->iov_base) + left;
            message.msg_iov->iov_len -= left;
        }
    }
    return {};
}

void Socket::setWriteTimeout(Duration timeout)
{
    auto const seconds = std::chrono::floor<std::chrono::seconds>(timeout);
    auto const rest = std::chrono::ceil<std::chrono::microseconds>(timeout - seconds);
    timeval const value { seconds.count(), rest.count() };
    setsockopt(descriptor_, SOL_SOCKET, SO_SNDTIMEO, &value, sizeof value);
}

void Socket::shutdownRead()
{
    ::shutdown(descriptor_, SHUT_RD);
}

void Socket::shutdownWrite()
{
    ::shutdown(descriptor_, SHUT_WR);
}

void Socket::shutdown()
{
    ::shutdown(descriptor_, SHUT_RDWR);
}

void Socket::finish(Duration timeout)
{
    shutdownWrite();
    char discarded[16 << 10];
    auto const context = Context::background().withTimeout(timeout);
    while (read(discarded, sizeof discarded, context).value_or(0) > 0) { }
}

Result<Listener> Listener::open(int port)
{
    Socket listening(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    int const descriptor = listening.descriptor();
    if (descriptor < 0)
        return fail(systemError(errno));
    // Allows binding a port in TIME_WAIT, but not one that is in use.
    int const on = 1;
    setsockopt(descriptor, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    disableNagle(descriptor);
    sockaddr_in address = loopback(port);
    auto* const generic = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    if (bind(descriptor, generic, size) != 0 || listen(descriptor, SOMAXCONN) != 0
        || getsockname(descriptor, generic, &size) != 0)
        return fail(systemError(errno).within(fmt::format("127.0.0.1:{}", port)));
    return Listener(std::move(listening), ntohs(address.sin_port));
}

Result<Listener> Listener::open(Path const& path)
{
    sockaddr_un address { .sun_family = AF_UNIX, .sun_path = {} };
    if (path.native().size() >= sizeof address.sun_path)
        return fail("the path of the socket is too long: {}", path.native());
    path.native().copy(address.sun_path, sizeof address.sun_path);
    Socket listening(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (listening.descriptor() < 0
        || bind(listening.descriptor(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0
        || listen(listening.descriptor(), SOMAXCONN) != 0)
        return fail(systemError(errno).within(path.native()));
    return Listener(std::move(listening), 0);
}

Result<Socket> Listener::accept()
{
    for (;;) {
        // The thread sanitiser defers signals while a thread blocks in accept4(), so block in poll() instead.
        pollfd client { socket_.descriptor(), POLLIN, 0 };
        poll(&client, 1, -1);
        if (int const accepted = accept4(socket_.descriptor(), nullptr, nullptr, SOCK_CLOEXEC); accepted >= 0)
            return Socket(accepted);
        if (errno == EINVAL)
            return fail(Error("the listener was closed", Cause::Closed));
        if (errno != EINTR && errno != ECONNABORTED)
            return fail(systemError(errno));
    }
}

void Listener::shutdown()
{
    socket_.shutdown();
}

} // namespace zelvik
