// The Claude helper, as the adapter sees it.
#pragma once

#include "base/queue.h"
#include "lib/airuntimeprotocol/adapter.h"
#include "services/airuntime/adapters/claude/native_protocol.h"

namespace zelvik::airuntime::claude {

struct NativeSession {
    std::string ID;                             // the session's reference
    std::shared_ptr<Queue<NativeEvent>> Events; // closed after the last event, or when the helper has ended
};

// Every operation may be called from several threads at once. The context limits the wait for the helper's reply.
class Transport {
public:
    virtual ~Transport() = default;

    virtual Result<HelperInfo> Describe(Context const&) = 0;
    virtual Result<NativeSession> Start(Context const&, NativeRequest const&) = 0;
    virtual Result<NativeSession> Resume(Context const&, NativeRequest const&) = 0;

    virtual Result<> Steer(Context const&, std::string_view nativeRef, std::string_view message) = 0;
    virtual Result<> Interrupt(Context const&, std::string_view nativeRef) = 0;
    virtual Result<> ResolvePermission(
        Context const&, std::string_view nativeRef, airuntimeprotocol::ApprovalResolution const&)
        = 0;
    virtual Result<> ResolveQuestion(
        Context const&, std::string_view nativeRef, airuntimeprotocol::QuestionResolution const&)
        = 0;

    // Any reference may be stopped, also that of a session that has ended.
    virtual Result<> Stop(Context const&, std::string_view nativeRef) = 0;

    virtual bool HasEnded() const { return false; }

    // Ends the helper and every session.
    virtual Result<> Close() = 0;
};

} // namespace zelvik::airuntime::claude
