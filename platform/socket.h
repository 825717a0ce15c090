// Loopback TCP, and Unix sockets. Child processes do not inherit these sockets.
#pragma once

#include "base/context.h"
#include "platform/files.h"

#include <initializer_list>
#include <string_view>

namespace zelvik {

// A connection. One thread may read while another writes. Errors on a closed connection have Cause::Closed.
class Socket {
public:
    explicit Socket(int descriptor)
        : descriptor_(descriptor)
    {
    }
    Socket(Socket&& other) noexcept
        : descriptor_(other.descriptor_)
    {
        other.descriptor_ = -1;
    }
    ~Socket();

    // Takes a local IPv4 address, such as "127.0.0.1", or "localhost".
    static Result<Socket> connect(Context const&, std::string const& address, int port);

    int descriptor() const { return descriptor_; }

    // Waits for bytes and returns their count; 0 at the end of the stream. Bytes that have already arrived are returned
    // even if the context has ended, so that a peer's last message is not lost.
    Result<std::size_t> read(char* buffer, std::size_t size, Context const& = Context::background());

    // Sends up to four pieces together, without delay.
    Result<> write(std::initializer_list<std::string_view> pieces);
    void setWriteTimeout(Duration timeout); // a write fails when it makes no progress for that long

    void shutdownRead();  // buffered bytes can still be read; wakes a blocked reader
    void shutdownWrite(); // the peer reads what was sent, then the end of the stream
    void shutdown();      // both directions; wakes reader and writer, but keeps the descriptor open

    // Shuts down writing and discards input until the peer closes or the timeout passes. Closing a socket with unread
    // input resets the connection, and the peer loses what it hasn't read yet.
    void finish(Duration timeout);

private:
    int descriptor_;
};

class Listener {
public:
    // On 127.0.0.1 only; port 0 takes a free one.
    static Result<Listener> open(int port);
    // On a Unix socket, whose file must not exist. Who may connect is decided by the permissions of its folder. The
    // file stays when the listener is destroyed.
    static Result<Listener> open(Path const& socket);
    Listener(Listener&& other) noexcept
        : socket_(std::move(other.socket_))
        , port_(other.port_)
    {
    }

    int port() const { return port_; } // 0 for a Unix socket
    Result<Socket> accept();           // waits; Cause::Closed after shutdown()
    void shutdown();                   // refuses new connections; wakes accept()

private:
    Listener(Socket socket, int port)
        : socket_(std::move(socket))
        , port_(port)
    {
    }
    Socket socket_;
    int port_;
};

} // namespace zelvik
