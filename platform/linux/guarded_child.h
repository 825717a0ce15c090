// Tells the process that guardChildren() has started which children to kill if this program is killed.
#pragma once

#include <cstdint>

namespace zelvik {

// One guarded child. It is known by its standard output, a pipe, before it has a process id.
class GuardedChild {
public:
    // Call this before the start, so that the child is found even if this program is killed during it.
    void expect(int outputPipe);
    void setProcess(int processId);
    void forget(); // before the child is reaped, or if it could not be started

private:
    std::uint64_t pipe_ = 0; // its inode number
};

} // namespace zelvik
