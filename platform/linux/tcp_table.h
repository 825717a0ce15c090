// The kernel's list of TCP sockets in /proc, for kernels and containers without socket diagnosis.
#pragma once

#include "base/result.h"

#include <linux/inet_diag.h>

namespace zelvik {

// The same socket as socket diagnosis gives for an IPv4 connection: the one with these addresses, or else the one that
// listens for them. Of the result, only the state, the user and the inode are set.
Result<inet_diag_msg> findInTcpTable(inet_diag_sockid const&);

} // namespace zelvik
