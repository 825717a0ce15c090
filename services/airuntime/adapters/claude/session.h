// One turn on Claude Code.
#pragma once

#include "services/airuntime/adapters/claude/event_translator.h"
#include "services/airuntime/adapters/claude/transport.h"

#include <atomic>

namespace zelvik::airuntime::claude {

class Session {
public:
    // The turn ends with the context. `untilEnd` is released when it has ended.
    Session(Context const&, airuntimeprotocol::ExecutionRequest, NativeSession, std::shared_ptr<Transport>,
        std::shared_ptr<void> untilEnd, std::string folder, std::string eventIdPrefix, Clock const&);

    std::string const& segment() const { return request_.SegmentID; }
    std::string const& nativeRef() const { return native_.ID; }

    airuntimeprotocol::EventStream takeStream();

    // Passes the events on until the session ends, and then ends it in the helper too. The stream stays open.
    void run(Context const& owner);
    void closeStream() { emitter_.close(); }

    // The turn gets no last event any more.
    Result<> stop(Context const&);
    void cancel();

    Result<> interrupt(Context const&);
    Result<> steer(Context const&, std::string_view message);
    Result<> resolve(Context const&, airuntimeprotocol::ApprovalResolution const&);
    Result<> resolve(Context const&, airuntimeprotocol::QuestionResolution const&);

private:
    airuntimeprotocol::ExecutionRequest const request_;
    NativeSession const native_;
    std::shared_ptr<Transport> const transport_;
    std::shared_ptr<void> untilEnd_;
    Cancellation cancellation_;
    Emitter emitter_;
    Interactions interactions_ { errInteractionNotPending };
    EventTranslator translator_;

    std::atomic<bool> endsByRequest_ = false; // the helper's end is then no failure
    std::once_flag stopped_;                  // a second stop could hit a turn that resumes the session
};

} // namespace zelvik::airuntime::claude
