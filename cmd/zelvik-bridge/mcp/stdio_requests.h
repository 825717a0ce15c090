// The requests on an MCP server's standard input. They are read ahead, so that the client can give up one that runs or
// waits: "notifications/cancelled" cancels its context.
#pragma once

#include "base/queue.h"
#include "base/tasks.h"
#include "mcp/rpc.h"

#include <memory>

namespace zelvik::mcp {

class StdioRequests {
public:
    struct Request {
        Request(Context const& parent, Result<rpcRequest> read)
            : message(std::move(read))
            , cancellation(parent)
        {
        }

        Result<rpcRequest> message; // an error for a line that is no request
        Cancellation cancellation;
    };

    StdioRequests(Context const&, int input, Log&);
    ~StdioRequests() { reading_.cancel(); }

    // Waits for the next request. Fails with Cause::Closed after the last one.
    Result<std::shared_ptr<Request>> next(Context const&);

private:
    void read(Context const&, int input);
    void cancel(json::Raw const& params) const;

    Queue<std::shared_ptr<Request>> requests_ { 100 }; // while it is full, nothing is read, cancellations included
    std::vector<std::weak_ptr<Request>> known_;        // those that may still run or wait; only the reader uses it
    std::optional<Error> failure_;                     // why reading ended; set before the queue is closed
    Cancellation reading_;
    Tasks reader_;
};

} // namespace zelvik::mcp
