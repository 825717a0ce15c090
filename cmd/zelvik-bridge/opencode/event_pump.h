// Turns the events of an OpenCode server into a run's output, and passes on what it asks permission for.
#pragma once

#include "base/queue.h"
#include "opencode/permission_request.h"
#include "opencode/tool_progress.h"
#include "opencode/turn_activity.h"
#include "services/airuntime/adapters/opencode/server_client.h"

namespace zelvik::opencode {

// Receives a run's output in pieces, which may be parts of a line. Called by several threads at once.
using Emit = std::function<void(std::string_view text)>;

class EventPump {
public:
    // The references must outlive this object.
    EventPump(Emit const& emit, opencodeEventStats& stats)
        : emit_(emit)
        , stats_(stats)
    {
    }

    // Receives each request for permission. It must return at once.
    using Ask = std::function<void(opencodePermission)>;

    // Returns when the stream or the context ends. Run it once, on a thread of its own.
    void pumpOpencodeEvents(Context const&, airuntime::opencode::ServerClient const&, Ask const&);

    // Waits until the server sends its events here. What it sent earlier is lost, also a request for permission.
    void waitUntilListening(Context const& context) { (void)listening_.pop(context); }

    // Waits until the session has nothing more to say. Its last events may come after the prompt's reply.
    void waitUntilIdle(Context const&, std::string_view sessionId);

private:
    void handle(airuntime::opencode::ServerEvent const&, Ask const&);
    void handleDelta(json::Value const& properties);
    void handlePart(json::Value const& properties);
    void emitText(std::string_view text);

    Emit const& emit_;
    opencodeEventStats& stats_;
    ToolProgress progress_;
    std::set<std::string, std::less<>> thoughts_; // the ids of the parts that hold the model's reasoning
    Queue<bool> listening_ { 1 };
    Queue<std::string> idleSession_ { 1 }; // the latest one
};

} // namespace zelvik::opencode
