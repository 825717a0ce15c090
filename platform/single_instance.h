// Allows one instance of a program per user, and forwards a message from later instances to it.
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
    // The first process to claim a name in a folder holds it until this object is destroyed or the process exits. Any
    // other process sends its message to the first and gets null; it waits while the first is not listening yet or is
    // exiting. The folder must exist and belong to the user.
    static Result<std::unique_ptr<SingleInstance>> claim(
        Context const&, Path const& folder, std::string const& name, std::string_view message);
    ~SingleInstance();

    // Calls the function for each message, one at a time, on a separate thread.
    void listen(std::function<void(std::string)> onMessage);
    // After this call, later instances wait for this one to exit.
    void stopListening();

private:
    SingleInstance(FileLock, Path socket, Socket listening);

    FileLock const lock_;
    Path const socket_;
    Socket listening_;
    std::jthread thread_;
};

} // namespace zelvik
