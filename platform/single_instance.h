// Lets one process of a kind run for a user, and carries to it what later ones were started with.
#pragma once

#include "base/context.h"
#include "platform/files.h"
#include "platform/socket.h"

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <thread>

namespace zelvik {

class SingleInstance {
public:
    // The first process to claim a name in a folder has it until this object goes, or until the process ends in
    // whatever way. For all others the answer is nothing, and the first has been given the message; while it isn't
    // ready to take one, or about to end, they wait. The folder must be the user's own and exist.
    static Result<std::unique_ptr<SingleInstance>> claim(
        Context const&, Path const& folder, std::string const& name, std::string_view message);
    ~SingleInstance();

    // Calls the function with each message, on a thread of its own, one after the other.
    void listen(std::function<void(std::string)> onMessage);
    // From now on later processes wait for the end of this one.
    void stopListening();

private:
    SingleInstance(FileLock, Path socket, Socket listening);

    FileLock const lock_;
    Path const socket_;
    Socket listening_;
    std::jthread thread_;
};

} // namespace zelvik
