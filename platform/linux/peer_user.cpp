#include "platform/peer_user.h"

#include "platform/linux/descriptor.h"
#include "platform/linux/system_error.h"
#include "platform/linux/tcp_table.h"

#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

namespace zelvik {
namespace {

// The addresses of the connection as the peer's socket sees them.
Result<inet_diag_sockid> peerSocketId(int connection)
{
    sockaddr_in local {};
    sockaddr_in peer {};
    socklen_t size = sizeof local;
    if (getsockname(connection, reinterpret_cast<sockaddr*>(&local), &size) != 0
        || getpeername(connection, reinterpret_cast<sockaddr*>(&peer), &size) != 0)
        return fail(systemError(errno));
    return inet_diag_sockid { .idiag_sport = peer.sin_port,
        .idiag_dport = local.sin_port,
        .idiag_src = { peer.sin_addr.s_addr },
        .idiag_dst = { local.sin_addr.s_addr },
        .idiag_cookie = { INET_DIAG_NOCOOKIE, INET_DIAG_NOCOOKIE } };
}

// One hash table lookup in the kernel. An IPv4 query also finds an IPv6 socket with mapped addresses.
Result<inet_diag_msg> diagnoseSocket(inet_diag_sockid const& id)
{
    Descriptor const kernel(socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
    if (!kernel)
        return failSystem("open netlink");

    struct {
        nlmsghdr header;
        inet_diag_req_v2 body;
    } const request {
        { .nlmsg_len = sizeof request, .nlmsg_type = SOCK_DIAG_BY_FAMILY, .nlmsg_flags = NLM_F_REQUEST },
        { .sdiag_family = AF_INET, .sdiag_protocol = IPPROTO_TCP, .idiag_states = ~0u, .id = id },
    };
    if (send(kernel.number(), &request, sizeof request, 0) < 0)
        return failSystem("write to netlink");

    // The kernel has responded when send() returns. The optional attributes after the message are cut off.
    struct {
        nlmsghdr header;
        union {
            inet_diag_msg socket;
            nlmsgerr failure;
        };
    } response {};
    ssize_t const size = recv(kernel.number(), &response, sizeof response, MSG_DONTWAIT);
    if (size < 0)
        return failSystem("read from netlink");
    if (response.header.nlmsg_type == NLMSG_ERROR)
        return fail(systemError(-response.failure.error));
    if (response.header.nlmsg_type != SOCK_DIAG_BY_FAMILY || std::size_t(size) < sizeof response)
        return fail("unexpected netlink response");
    return response.socket;
}

Result<inet_diag_msg> findSocket(inet_diag_sockid const& id)
{
    auto const found = diagnoseSocket(id);
    return found ? found : findInTcpTable(id);
}

// The socket that listens on a port of an address, or of all addresses.
Result<inet_diag_msg> findListener(in_addr_t address, in_port_t port)
{
    return findSocket({ .idiag_sport = port,
        .idiag_dport = 0,
        .idiag_src = { address },
        .idiag_dst = {},
        .idiag_cookie = { INET_DIAG_NOCOOKIE, INET_DIAG_NOCOOKIE } });
}

Result<> checkUser(std::string_view who, inet_diag_msg const& socket)
{
    if (socket.idiag_uid != geteuid() && socket.idiag_uid != 0)
        return fail("{} is user {}", who, socket.idiag_uid);
    return {};
}

} // namespace

Result<> checkPeerUser(Socket const& connection)
{
    auto const id = TRY(within("read the peer's address", peerSocketId(connection.descriptor())));
    auto const peer = TRY(within("find the peer's socket", findSocket(id)));
    // A closed socket is reported with inode 0 and may look like root's. When the socket is gone altogether, the kernel
    // returns whichever socket listens on that port instead.
    if (peer.idiag_inode == 0 || peer.idiag_state == TCP_LISTEN)
        return fail(Error("the peer's socket is already closed", Cause::Closed));
    return checkUser("the peer", peer);
}

Result<> checkServerUser(int connection)
{
    auto const id = TRY(within("read the server's address", peerSocketId(connection)));
    // Until the server accepts the connection, its socket has no user (and inode 0), and the listening socket counts.
    // That one is looked up first: it can't have been replaced if the connection still waits in its queue afterwards.
    auto const listener = findListener(id.idiag_src[0], id.idiag_sport);
    auto const server = TRY(within("find the server's socket", findSocket(id)));
    if (server.idiag_inode != 0 && server.idiag_state != TCP_LISTEN)
        return checkUser("the server", server);
    if (server.idiag_state != TCP_ESTABLISHED && server.idiag_state != TCP_SYN_RECV)
        return fail(Error("the server's socket is already closed", Cause::Closed));
    return checkUser("the server", TRY(within("find the listening socket", listener)));
}

Result<> checkListenerUser(int port)
{
    auto const listener = findListener(htonl(INADDR_LOOPBACK), htons(std::uint16_t(port)));
    return checkUser("the server", TRY(within("find the listening socket", listener)));
}

} // namespace zelvik
