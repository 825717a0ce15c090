#include "sandbox/host_socket.h"

namespace zelvik::sandbox {

Result<std::unique_ptr<HostSocket>> HostSocket::open(http::Handler handler, Log& log)
{
    auto const folder = TRY(makeTemporaryFolder("zelvik-sandbox-http-"));
    auto server = http::Server::listen(folder / name, std::move(handler), log);
    if (!server) {
        (void)removeAll(folder);
        return fail(server.error().within("serve the sandbox container"));
    }
    return std::unique_ptr<HostSocket>(new HostSocket(folder, *std::move(server)));
}

void HostSocket::close()
{
    server_->shutdown({});
    (void)removeAll(folder_);
}

} // namespace zelvik::sandbox
