// The statements that store one event, in their order. The benchmark runs the same ones on bare SQLite.
#pragma once

namespace zelvik::runtime::appendStatements {

inline constexpr char findDelivery[] = R"(
    SELECT sequence, delivery_id, kind, sanitized_data_json, occurred_at FROM ai_runtime_events
    WHERE session_id = ? AND delivery_id = ? AND tenant_id = ? AND owner_user_id = ?)";

inline constexpr char readSequence[] = R"(
    SELECT s.last_event_sequence FROM ai_runtime_sessions s JOIN ai_runtime_segments g ON g.session_id = s.id
    WHERE s.id = ? AND g.id = ? AND s.tenant_id = ? AND s.owner_user_id = ?)";

inline constexpr char writeSequence[]
    = "UPDATE ai_runtime_sessions SET last_event_sequence = ?, updated_at = ? WHERE id = ?";

inline constexpr char insertEvent[] = R"(
    INSERT INTO ai_runtime_events (session_id, tenant_id, owner_user_id, segment_id, sequence, delivery_id, kind,
        sanitized_data_json, occurred_at)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?))";

} // namespace zelvik::runtime::appendStatements
