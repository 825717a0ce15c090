// One event of an AI runtime turn, as it is stored and streamed.
#pragma once

#include "base/clock.h"
#include "base/json.h"

#include <optional>
#include <string>

namespace zelvik::airuntimeprotocol {

struct ToolEvent {
    std::string CallID;
    std::string Name;
    std::string Summary;
    std::string Result; // JSON text
    std::string Command;
    std::string WorkingDirectory;

    static constexpr auto fields = json::fields(json::field("callId", &ToolEvent::CallID),
        json::field("name", &ToolEvent::Name), json::optional("summary", &ToolEvent::Summary),
        json::optional("result", &ToolEvent::Result), json::optional("command", &ToolEvent::Command),
        json::optional("workingDirectory", &ToolEvent::WorkingDirectory));
};

struct EventData {
    std::optional<ToolEvent> Tool;

    static constexpr auto fields = json::fields(json::optional("tool", &EventData::Tool));
};

struct EventEnvelope {
    std::int64_t SchemaVersion = 0;
    std::string EventID;
    std::string LogicalConversationID;
    std::string SegmentID;
    std::uint64_t Sequence = 0;
    std::string OccurredAt; // RFC 3339
    std::string Kind;
    EventData Data;

    static constexpr auto fields = json::fields(json::field("schemaVersion", &EventEnvelope::SchemaVersion),
        json::field("eventId", &EventEnvelope::EventID),
        json::field("logicalConversationId", &EventEnvelope::LogicalConversationID),
        json::field("segmentId", &EventEnvelope::SegmentID), json::field("sequence", &EventEnvelope::Sequence),
        json::field("occurredAt", &EventEnvelope::OccurredAt), json::field("kind", &EventEnvelope::Kind),
        json::field("data", &EventEnvelope::Data));
};

} // namespace zelvik::airuntimeprotocol
