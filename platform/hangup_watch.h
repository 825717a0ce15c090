// Tells that the other end of a connection has gone while nobody reads from it.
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

    // The connection is reported once, by its number, unless its socket is closed before.
    Result<> add(Socket const&, std::uint64_t number);

    // Waits until connections were left, and gives their numbers; none when the context has ended.
    std::vector<std::uint64_t> wait(Context const&);

private:
    int const descriptor_;
};

} // namespace zelvik
