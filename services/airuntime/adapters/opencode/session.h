// One running turn on an OpenCode session.
#pragma once

#include "base/tasks.h"
#include "services/airuntime/adapters/opencode/event_listener.h"
#include "services/airuntime/adapters/opencode/event_translator.h"

namespace zelvik::airuntime::opencode {

using AttachmentResolver
    = std::function<Result<ResolvedAttachment>(Context const&, airuntimeprotocol::AttachmentRef const&)>;

// An MCP server that OpenCode runs for one turn. Destroying it removes the server and then calls the clean-up.
class MCPConnection {
public:
    MCPConnection(ServerClient client, std::string name, std::function<void()> cleanUp)
        : client_(std::move(client))
        , name_(std::move(name))
        , cleanUp_(std::move(cleanUp))
    {
    }
    MCPConnection(MCPConnection const&) = delete;
    ~MCPConnection();

private:
    ServerClient const client_;
    std::string const name_; // may be empty
    std::function<void()> const cleanUp_;
};

struct SessionSetup {
    airuntimeprotocol::ExecutionRequest Request;
    ServerClient Client;
    std::string NativeID; // OpenCode's session id
    std::string Folder;   // shown with commands and requests
    std::shared_ptr<SessionRules> Rules;
    std::unique_ptr<MCPConnection> MCP;
    AttachmentResolver Attachments;
};

class Session {
public:
    // The turn ends with the context.
    Session(Context const&, SessionSetup, std::string eventIdPrefix, Clock const&);

    airuntimeprotocol::EventStream takeStream();
    std::string const& nativeId() const { return setup_.NativeID; }
    PendingRequests& requests() { return requests_; }

    // Runs the turn to its last event. The tasks run the reader of OpenCode's events.
    void run(Context const& owner, Tasks&);

    // Removes the MCP server and ends the event stream.
    void close();

    Result<> interrupt(Context const&);
    Result<> steer(Context const&, std::string_view text) const;
    void cancel() { cancellation_.cancel(); }
    void waitUntilClosed(Context const& context) { (void)closed_.pop(context); }

private:
    Result<json::Value> sendPrompt();
    Result<std::vector<ResolvedAttachment>> resolveAttachments() const;
    void finish(Result<json::Value> const& reply);

    SessionSetup setup_;
    Cancellation cancellation_;
    Context const& context_ = cancellation_.context();
    Emitter emitter_;
    PendingRequests requests_;
    EventTranslator translator_;
    EventListener events_;
    std::atomic<bool> interrupted_ = false;
    Queue<bool> closed_ { 1 };
};

} // namespace zelvik::airuntime::opencode
