// Copies a session with its segments and events to the cloud.
#pragma once

#include "base/log.h"
#include "sessions/caller.h"

namespace zelvik::sessions {

// What the cloud's copy is attached to.
struct localAIRuntimeSyncOptions {
    std::optional<std::uint64_t> ChatConversationID;
    std::string ResourceType;
    std::string ResourceRef;

    using Self = localAIRuntimeSyncOptions;
    static constexpr auto fields = json::fields(json::optional("ChatConversationID", &Self::ChatConversationID),
        json::optional("ResourceType", &Self::ResourceType), json::optional("ResourceRef", &Self::ResourceRef));
};

// The cloud's ids and sequences for its copy.
struct localAIRuntimeCloudSyncResponse {
    std::uint64_t SessionID = 0;
    std::uint64_t SegmentID = 0;
    std::uint64_t LastEventSequence = 0;
    std::uint64_t LastLocalSequence = 0;

    using Self = localAIRuntimeCloudSyncResponse;
    static constexpr auto fields = json::fields(json::field("SessionID", &Self::SessionID),
        json::field("SegmentID", &Self::SegmentID), json::field("LastEventSequence", &Self::LastEventSequence),
        json::field("LastLocalSequence", &Self::LastLocalSequence));
};

// Sends the whole session, segment by segment in pages of 500 events, and stops at the first failure. Nothing is
// recorded locally, so the call can simply be repeated.
Result<localAIRuntimeCloudSyncResponse> uploadSession(Context const&, runtime::Runtime const&, Caller const&,
    std::string_view sessionId, localAIRuntimeSyncOptions const&, Log& diagnostics);

} // namespace zelvik::sessions
