// Loopback connections that belong to a chosen user. Any user other than the current one requires root.
#pragma once

#include "platform/socket.h"

#include <arpa/inet.h>
#include <sys/fsuid.h>
#include <sys/socket.h>
#include <unistd.h>

namespace zelvik::testing {

inline constexpr uid_t otherUser = 54321;

// While it exists, this thread and the threads that it starts create files and sockets as the other user.
class AsOtherUser {
public:
    AsOtherUser()
        : previous_(uid_t(setfsuid(otherUser)))
    {
    }
    AsOtherUser(AsOtherUser const&) = delete;
    ~AsOtherUser() { setfsuid(previous_); }

private:
    uid_t const previous_;
};

enum class AddressFamily { IPv4, MappedIPv6 };

inline Result<Socket> connectAs(uid_t user, int port, AddressFamily family = AddressFamily::IPv4)
{
    // A socket belongs to the file system user of the thread that creates it.
    int const previous = setfsuid(user);
    Socket connection(socket(family == AddressFamily::IPv4 ? AF_INET : AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0));
    setfsuid(uid_t(previous));

    auto const connectTo = [&](auto const& address) {
        return connect(connection.descriptor(), reinterpret_cast<sockaddr const*>(&address), sizeof address) == 0;
    };
    sockaddr_in const plain { AF_INET, htons(std::uint16_t(port)), { htonl(INADDR_LOOPBACK) } };
    sockaddr_in6 mapped { AF_INET6, plain.sin_port };
    inet_pton(AF_INET6, "::ffff:127.0.0.1", &mapped.sin6_addr);
    if (!(family == AddressFamily::IPv4 ? connectTo(plain) : connectTo(mapped)))
        return fail("connect: error {}", errno);
    return connection;
}

} // namespace zelvik::testing
