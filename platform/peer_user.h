// Which user is at the other end of a loopback TCP connection.
#pragma once

#include "platform/socket.h"

namespace zelvik {

// Succeeds when the peer's socket belongs to the user this program runs as, or to root. The error says why not: another
// user, or a peer socket that cannot be found or is already closed. Takes an accepted IPv4 connection; the peer may be
// an IPv6 socket with a mapped address.
Result<> checkPeerUser(Socket const& connection);

// The same for the server that a new IPv4 connection has reached. Call it before anything is sent: when a server has
// exited, any user can listen on its port.
Result<> checkServerUser(int connection);

// The same for whoever listens on a port of 127.0.0.1 now. Only for connections that another program makes: the port
// can change hands before it connects.
Result<> checkListenerUser(int port);

} // namespace zelvik
