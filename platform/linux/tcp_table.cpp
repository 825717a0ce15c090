#include "platform/linux/tcp_table.h"

#include "base/number.h"
#include "base/text.h"
#include "platform/files.h"

#include <algorithm>
#include <netinet/in.h>

namespace zelvik {

namespace {

// How the tables show an address and a port. In the one for IPv6, an IPv4 address is mapped.
std::string shown(in_addr_t address, in_port_t port)
{
    return fmt::format("{:08X}:{:04X}", address, ntohs(port));
}

std::string shownAsIPv6(in_addr_t address, in_port_t port)
{
    return fmt::format("{:016X}{:08X}{}", 0, address == INADDR_ANY ? 0 : htonl(0xffff), shown(address, port));
}

// The columns after both addresses: state, queues, timer, retransmissions, user, timeout and inode.
Result<inet_diag_msg> parseRow(std::string_view row)
{
    auto const line = text::withSingleSpaces(row.substr(0, row.find('\n')));
    auto const columns = text::split(line, ' ');
    if (columns.size() < 9)
        return fail("unexpected table of sockets");
    auto const state = text::toNumber<std::uint8_t>(columns[2], 16);
    auto const user = text::toNumber<std::uint32_t>(columns[6]);
    auto const inode = text::toNumber<std::uint32_t>(columns[8]);
    if (!state || !user || !inode)
        return fail("unexpected table of sockets");
    inet_diag_msg socket {};
    socket.idiag_state = *state;
    socket.idiag_uid = *user;
    socket.idiag_inode = *inode;
    return socket;
}

} // namespace

Result<inet_diag_msg> findInTcpTable(inet_diag_sockid const& id)
{
    auto tables = TRY(readFile("/proc/self/net/tcp"));
    auto const find = [&](in_addr_t local, in_addr_t remote, in_port_t remotePort) {
        auto const row = [&](auto show) {
            return tables.find(fmt::format(" {} {} ", show(local, id.idiag_sport), show(remote, remotePort)));
        };
        return std::min(row(shown), row(shownAsIPv6)); // the table for IPv4 comes first
    };
    auto row = find(id.idiag_src[0], id.idiag_dst[0], id.idiag_dport);
    if (row == std::string::npos) { // reading a table takes the kernel up to 20 ms, for each new connection
        tables += readFile("/proc/self/net/tcp6").value_or(""); // there may be no IPv6
        row = find(id.idiag_src[0], id.idiag_dst[0], id.idiag_dport);
    }
    for (in_addr_t const listening : { id.idiag_src[0], in_addr_t(INADDR_ANY) }) {
        if (row == std::string::npos)
            row = find(listening, INADDR_ANY, 0);
    }
    if (row == std::string::npos)
        return fail("no such socket");
    return parseRow(std::string_view(tables).substr(row));
}

} // namespace zelvik
