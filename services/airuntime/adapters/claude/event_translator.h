// Turns what the Claude helper reports about a session into the runtime's events.
#pragma once

#include "services/airuntime/adapters/claude/interactions.h"
#include "services/airuntime/adapters/claude/native_protocol.h"
#include "services/airuntime/emitter.h"

namespace zelvik::airuntime::claude {

class EventTranslator {
public:
    // `folder` is where Claude Code works unless the request names another.
    EventTranslator(airuntimeprotocol::ExecutionRequest const&, std::string const& folder, Emitter&, Interactions&);

    // Waits while the reader of the turn is behind.
    void translate(Context const&, NativeEvent const&);

private:
    void translateTool(Context const&, NativeEvent const&);
    void translatePermission(Context const&, NativePermission const&);
    void translateQuestion(Context const&, NativeQuestion const&);
    bool announce(Context const&, std::string const& requestId, Interaction);

    airuntimeprotocol::ExecutionRequest const& request_;
    std::string const folder_;
    Emitter& emitter_;
    Interactions& interactions_;
};

} // namespace zelvik::airuntime::claude
