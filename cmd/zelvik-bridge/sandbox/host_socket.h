// Serves HTTP to one container, on a Unix socket that is mounted in it. Nothing else can connect to it.
#pragma once

#include "net/http_server.h"
#include "platform/temporary_path.h"

#include <thread>

namespace zelvik::sandbox {

class HostSocket {
public:
    static constexpr char name[] = "http.sock"; // of the socket's file

    static Result<std::unique_ptr<HostSocket>> open(http::Handler, Log&);
    ~HostSocket() { close(); }

    Path const& folder() const { return folder_.path(); } // holds only the socket

    void close() { server_->shutdown({}); } // ends all connections; a second call does nothing

private:
    HostSocket(TemporaryPath folder, std::unique_ptr<http::Server> server)
        : folder_(std::move(folder))
        , server_(std::move(server))
        , serving_([this] { (void)server_->serve(); })
    {
    }

    TemporaryPath const folder_;
    std::unique_ptr<http::Server> const server_;
    std::jthread const serving_;
};

} // namespace zelvik::sandbox
