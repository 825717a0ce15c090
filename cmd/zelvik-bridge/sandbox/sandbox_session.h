// One running container with the worktree of one run, in which coding tools work.
#pragma once

#include "base/context.h"

#include <functional>
#include <memory>
#include <string>
#include <string_view>

namespace zelvik::sandbox {

// Used by one task at a time. Destroying it closes it.
class sandboxSession {
public:
    struct Parts;
    explicit sandboxSession(std::unique_ptr<Parts>);
    ~sandboxSession();

    // Called with each line of output, without its line break, by two threads at once.
    using OnLine = std::function<void(std::string_view line)>;

    // Runs the coding tool on the task until it exits. The error ends with the last lines of the output. When the
    // context ends, the tool may still be running in the container: call stop() before using its changes.
    Result<> RunTask(Context const&, std::string const& prompt, OnLine const& onLine);

    void stop();  // stops and removes the container, so that nothing changes the worktree any more
    void Close(); // also removes everything that belongs to it; waits for up to 30 s

private:
    std::unique_ptr<Parts> parts_; // null once closed
};

} // namespace zelvik::sandbox
