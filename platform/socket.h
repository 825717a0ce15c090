// TCP on this computer. Nothing here is inherited by child processes.
#pragma once

#include "base/context.h"

#include <initializer_list>
#include <string_view>

namespace zelvik {

// A connection. One thread may read while another writes. Errors after its end carry Cause::Closed.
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

    // To an IPv4 address of this computer, such as "127.0.0.1", or to "localhost".
    static Result<Socket> connect(Context const&, std::string const& address, int port);

    int descriptor() const { return descriptor_; }

    // Waits for bytes and gives their number; 0 at the end of what the peer sends. What has arrived is read even when
    // the context has ended: the last words of a peer that left are not lost.
    Result<std::size_t> read(char* buffer, std::size_t size, Context const& = Context::background());

    // The pieces, four at most, leave together and at once.
    Result<> write(std::initializer_list<std::string_view> pieces);
    void setWriteTimeout(Duration limit); // a write fails when the peer takes nothing for that long

    void shutdownRead();  // what has arrived is still read, then the end follows; wakes a reader
    void shutdownWrite(); // the peer reads what is under way, then the end
    void shutdown();      // both; wakes reader and writer. The descriptor lives until the destructor

    // Ends writing and drops what still comes in, until the peer has closed too or the time is up. A socket that is
    // closed with unread input takes back what the peer hasn't read yet.
    void finish(Duration limit);

private:
    int descriptor_;
};

class Listener {
public:
    // On 127.0.0.1 only; port 0 takes a free one.
    static Result<Listener> open(int port);
    Listener(Listener&& other) noexcept
        : socket_(std::move(other.socket_))
        , port_(other.port_)
    {
    }

    int port() const { return port_; }
    Result<Socket> accept(); // waits; Cause::Closed after shutdown()
    void shutdown();         // refuses who comes from now on; wakes accept()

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
