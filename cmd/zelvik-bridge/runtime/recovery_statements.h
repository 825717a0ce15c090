// The statements that look for unfinished turns when the daemon starts. The ledger keeps every turn, so these must not
// read them all: a test makes sure that both use the index.
#pragma once

namespace zelvik::runtime::recoveryStatements {

// SQLite uses it only for a condition that equals one side of this OR. It would not understand "IN".
inline constexpr char createIndex[] = R"(
    CREATE INDEX IF NOT EXISTS idx_ai_runtime_turns_unfinished ON ai_runtime_turns (status)
    WHERE status = 'running' OR status = 'recovering')";

inline constexpr char findRunning[] = R"(
    SELECT t.tenant_id, t.owner_user_id, t.session_id, t.segment_id, t.request_id, s.surface, t.effect_state,
           length(t.native_effect_ref), length(t.execution_request),
           (SELECT json_extract(e.sanitized_data_json, '$.status') FROM ai_runtime_events e
            WHERE e.session_id = t.session_id AND e.segment_id = t.segment_id AND e.kind = 'status.changed'
                AND t.first_event_sequence > 0 AND e.sequence > t.first_event_sequence
            ORDER BY e.sequence DESC LIMIT 1)
    FROM ai_runtime_turns t JOIN ai_runtime_sessions s ON s.id = t.session_id
    WHERE t.status = 'running' ORDER BY t.created_at)";

inline constexpr char findRecovering[] = R"(
    SELECT t.session_id, t.segment_id, t.request_id, g.provider_instance_id, t.effect_state, t.native_effect_ref,
           t.execution_request
    FROM ai_runtime_turns t JOIN ai_runtime_segments g ON g.id = t.segment_id
    WHERE t.tenant_id = ? AND t.owner_user_id = ? AND t.status = 'recovering' AND t.execution_request IS NOT NULL
        AND (t.effect_state = 'admitted' OR (t.effect_state = 'started' AND t.native_effect_ref IS NOT NULL))
    ORDER BY t.updated_at LIMIT ?)";

} // namespace zelvik::runtime::recoveryStatements
