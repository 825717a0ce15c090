// Detects that a peer has disconnected, without reading from its connection.
#pragma once

#include "platform/socket.h"

#include <cstdint>
#include <vector>

namespace zelvik {

class HangupWatch {
public:
    HangupWatch();
    HangupWatch(HangupWatch const&) = delete;
    ~HangupWatch();

    // The connection is reported once, by the given number, unless the socket is closed first.
    Result<> add(Socket const&, std::uint64_t number);

    // Waits for disconnects and returns the connections' numbers; empty when the context has ended.
    std::vector<std::uint64_t> wait(Context const&);

private:
    int const descriptor_;
};

} // namespace zelvik
