// Which user is at the other end of a loopback TCP connection.
#pragma once

#include "platform/socket.h"

namespace zelvik {

// Succeeds when the peer's socket belongs to the user this program runs as, or to root. The error says why not: another
// user, or a peer socket that cannot be found or is already closed. Takes an accepted IPv4 connection; the peer may be
// an IPv6 socket with a mapped address.
Result<> checkPeerUser(Socket const& connection);

} // namespace zelvik
