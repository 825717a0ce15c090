// The address of a running model server.
#pragma once

#include "base/result.h"

#include <memory>
#include <string>

namespace zelvik::llmserver {

struct Endpoint {
    std::string BaseURL; // "http://127.0.0.1:1234/" and a random path
    std::string ModelID;

    // While any copy of the endpoint exists, its server is not stopped for being idle; destroying the last copy counts
    // as a use. So keep the endpoint for the whole turn or task, and no longer.
    std::shared_ptr<void> hold;
};

// The server was stopped while it started: its model was deleted, or the engine changed.
inline constexpr ErrorKind errServerStopped { "the model's server was stopped" };

// A server was requested during or after Shutdown(). Routes answer 503.
inline constexpr ErrorKind errShuttingDown { "the bridge is shutting down" };

} // namespace zelvik::llmserver
