/*
 * Puts the server's socket into a fresh temporary folder, then hands both to a HostSocket, whose
 * constructor starts the thread that serves.
 */
#include "sandbox/host_socket.h"

namespace zelvik::sandbox {

Result<std::unique_ptr<HostSocket>> HostSocket::open(http::Handler handler, Log& log)
{
    auto folder = TRY(TemporaryPath::createFolder("zelvik-sandbox-http-"));
    auto server = TRY(
        within("serve the sandbox container", http::Server::listen(folder.path() / name, std::move(handler), log)));
    return std::unique_ptr<HostSocket>(new HostSocket(std::move(folder), std::move(server)));
}

} // namespace zelvik::sandbox
