#include "core/cache_schema.h"

#include <initializer_list>
#include <set>
#include <string>

namespace zelvik {

namespace {

// Only creates missing objects and never alters existing ones: a column added to an existing table also needs a line in
// one of the ensure functions below.
constexpr auto schema = R"sql(
CREATE TABLE IF NOT EXISTS docs (
    id            INTEGER PRIMARY KEY,
    tenant_id     INTEGER NOT NULL,
    title         TEXT NOT NULL,
    body          TEXT,
    body_text     TEXT,
    summary       TEXT,
    slug          TEXT,
    doc_space_id  INTEGER,
    parent_id     INTEGER,
    visibility    TEXT,
    is_published  INTEGER NOT NULL DEFAULT 0,
    is_archived   INTEGER NOT NULL DEFAULT 0,
    created_at    TEXT,
    created_by_id INTEGER,
    updated_at    TEXT NOT NULL,
    cached_at     TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_docs_tenant ON docs (tenant_id);
CREATE INDEX IF NOT EXISTS idx_docs_updated ON docs (tenant_id, updated_at DESC);

-- An external-content index. Its delete command needs the old values, so every change to docs must fire these
-- triggers; INSERT OR REPLACE does not. The update trigger skips unchanged rows: a sync updates every document, and
-- reindexing them all would take fifty times as long as the rest of the sync.
CREATE VIRTUAL TABLE IF NOT EXISTS docs_fts USING fts5 (
    title, body_text, summary, content='docs', content_rowid='id', tokenize='porter unicode61'
);
CREATE TRIGGER IF NOT EXISTS docs_ai AFTER INSERT ON docs BEGIN
    INSERT INTO docs_fts (rowid, title, body_text, summary)
    VALUES (new.id, new.title, new.body_text, new.summary);
END;
CREATE TRIGGER IF NOT EXISTS docs_ad AFTER DELETE ON docs BEGIN
    INSERT INTO docs_fts (docs_fts, rowid, title, body_text, summary)
    VALUES ('delete', old.id, old.title, old.body_text, old.summary);
END;
CREATE TRIGGER IF NOT EXISTS docs_au AFTER UPDATE ON docs
    WHEN (old.id, old.title, old.body_text, old.summary) IS NOT (new.id, new.title, new.body_text, new.summary)
BEGIN
    INSERT INTO docs_fts (docs_fts, rowid, title, body_text, summary)
    VALUES ('delete', old.id, old.title, old.body_text, old.summary);
    INSERT INTO docs_fts (rowid, title, body_text, summary)
    VALUES (new.id, new.title, new.body_text, new.summary);
END;

CREATE TABLE IF NOT EXISTS spaces (
    id        INTEGER PRIMARY KEY,
    tenant_id INTEGER NOT NULL,
    name      TEXT NOT NULL,
    slug      TEXT,
    cached_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_spaces_tenant ON spaces (tenant_id);

-- One row per document chunk and model; chunk 0 is the whole document. Vectors are little-endian 32-bit floats.
CREATE TABLE IF NOT EXISTS embeddings (
    id                   INTEGER PRIMARY KEY AUTOINCREMENT,
    tenant_id            INTEGER NOT NULL,
    doc_id               INTEGER NOT NULL,
    chunk_index          INTEGER NOT NULL DEFAULT 0,
    model                TEXT NOT NULL,
    dimensions           INTEGER NOT NULL,
    vector               BLOB NOT NULL,
    content_hash         TEXT NOT NULL,
    chunk_schema_version INTEGER NOT NULL DEFAULT 0,
    text_snippet         TEXT,
    created_at           TEXT NOT NULL,
    UNIQUE (tenant_id, doc_id, chunk_index, model)
);
CREATE INDEX IF NOT EXISTS idx_embeddings_doc ON embeddings (tenant_id, doc_id);

-- The documents whose vector is that of their present text, or which need none. Only the others are looked at for new
-- vectors.
CREATE TABLE IF NOT EXISTS embedded_docs (
    doc_id INTEGER NOT NULL,
    model  TEXT NOT NULL,
    PRIMARY KEY (doc_id, model)
) WITHOUT ROWID;
CREATE TRIGGER IF NOT EXISTS embedded_docs_au AFTER UPDATE ON docs
    WHEN (old.id, old.tenant_id, old.title, old.body_text, old.summary, old.is_archived)
        IS NOT (new.id, new.tenant_id, new.title, new.body_text, new.summary, new.is_archived)
BEGIN
    DELETE FROM embedded_docs WHERE doc_id IN (old.id, new.id);
END;
CREATE TRIGGER IF NOT EXISTS embedded_docs_ad AFTER DELETE ON docs BEGIN
    DELETE FROM embedded_docs WHERE doc_id = old.id;
END;

CREATE TABLE IF NOT EXISTS sync_state (
    resource       TEXT PRIMARY KEY,
    last_synced_at TEXT NOT NULL,
    last_cursor    TEXT
);

CREATE TABLE IF NOT EXISTS chats (
    id              INTEGER PRIMARY KEY,
    tenant_id       INTEGER NOT NULL,
    title           TEXT,
    feature         TEXT,
    message_count   INTEGER NOT NULL DEFAULT 0,
    last_message_at TEXT,
    cached_at       TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_chats_tenant_recent ON chats (tenant_id, last_message_at DESC);

CREATE TABLE IF NOT EXISTS chat_messages (
    id         INTEGER PRIMARY KEY,
    tenant_id  INTEGER NOT NULL,
    chat_id    INTEGER NOT NULL,
    role       TEXT NOT NULL,
    content    TEXT,
    created_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_chat_messages_chat ON chat_messages (tenant_id, chat_id, created_at);

-- Settings that are edited in the cloud: one row each.
CREATE TABLE IF NOT EXISTS system_prompt_cache (
    id        INTEGER PRIMARY KEY CHECK (id = 1),
    version   INTEGER NOT NULL,
    body      TEXT NOT NULL,
    cached_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS permission_ruleset_cache (
    id        INTEGER PRIMARY KEY CHECK (id = 1),
    version   INTEGER NOT NULL,
    body      TEXT NOT NULL,
    cached_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS synced_tools_cache (
    id        INTEGER PRIMARY KEY CHECK (id = 1),
    version   INTEGER NOT NULL,
    body      TEXT NOT NULL,
    cached_at TEXT NOT NULL
);

-- Messages queued for the cloud, sent in id order.
CREATE TABLE IF NOT EXISTS pending_messages (
    id              INTEGER PRIMARY KEY AUTOINCREMENT,
    conversation_id TEXT NOT NULL,
    role            TEXT NOT NULL,
    content         TEXT NOT NULL,
    model           TEXT,
    client_msg_id   TEXT,
    created_at      TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS remote_assistant_terminal_outbox (
    event_id        TEXT PRIMARY KEY,
    session_id      INTEGER NOT NULL,
    host_id         INTEGER NOT NULL,
    command_json    TEXT NOT NULL,
    event_json      TEXT NOT NULL,
    terminal_state  TEXT NOT NULL,
    created_at      TEXT NOT NULL,
    next_attempt_at TEXT NOT NULL,
    last_attempt_at TEXT,
    attempt_count   INTEGER NOT NULL DEFAULT 0,
    last_error      TEXT,
    delivery_status TEXT NOT NULL DEFAULT 'pending',
    delivered_at    TEXT,
    retain_until    TEXT,
    UNIQUE (session_id)
);
CREATE INDEX IF NOT EXISTS idx_remote_assistant_terminal_outbox_due
    ON remote_assistant_terminal_outbox (next_attempt_at, created_at);

-- The AI runtime's ledger. Deleting a session deletes all its rows.
CREATE TABLE IF NOT EXISTS ai_runtime_sessions (
    id                      TEXT PRIMARY KEY,
    tenant_id               INTEGER NOT NULL,
    owner_user_id           INTEGER NOT NULL,
    client_request_id       TEXT NOT NULL,
    logical_conversation_id TEXT NOT NULL,
    feature                 TEXT NOT NULL,
    surface                 TEXT NOT NULL,
    status                  TEXT NOT NULL,
    permission_posture      TEXT NOT NULL,
    tool_profile            TEXT,
    data_policy             TEXT,
    resource_type           TEXT,
    resource_ref            TEXT,
    last_event_sequence     INTEGER NOT NULL DEFAULT 0,
    created_at              TEXT NOT NULL,
    updated_at              TEXT NOT NULL,
    UNIQUE (tenant_id, owner_user_id, client_request_id)
);
CREATE INDEX IF NOT EXISTS idx_ai_runtime_sessions_owner
    ON ai_runtime_sessions (tenant_id, owner_user_id, updated_at DESC);

CREATE TABLE IF NOT EXISTS ai_runtime_segments (
    id                   TEXT PRIMARY KEY,
    session_id           TEXT NOT NULL REFERENCES ai_runtime_sessions (id) ON DELETE CASCADE,
    tenant_id            INTEGER NOT NULL,
    owner_user_id        INTEGER NOT NULL,
    sequence             INTEGER NOT NULL,
    provider_instance_id TEXT NOT NULL,
    provider             TEXT NOT NULL,
    runner_ref           TEXT NOT NULL,
    model                TEXT,
    native_session_ref   BLOB,
    created_at           TEXT NOT NULL,
    updated_at           TEXT NOT NULL,
    UNIQUE (session_id, sequence)
);
CREATE INDEX IF NOT EXISTS idx_ai_runtime_segments_owner
    ON ai_runtime_segments (tenant_id, owner_user_id, session_id);

CREATE TABLE IF NOT EXISTS ai_runtime_segment_transitions (
    session_id           TEXT NOT NULL REFERENCES ai_runtime_sessions (id) ON DELETE CASCADE,
    tenant_id            INTEGER NOT NULL,
    owner_user_id        INTEGER NOT NULL,
    client_request_id    TEXT NOT NULL,
    segment_id           TEXT NOT NULL REFERENCES ai_runtime_segments (id) ON DELETE CASCADE,
    provider_instance_id TEXT NOT NULL,
    model                TEXT,
    created_at           TEXT NOT NULL,
    PRIMARY KEY (session_id, client_request_id)
);

CREATE TABLE IF NOT EXISTS ai_runtime_turns (
    session_id           TEXT NOT NULL REFERENCES ai_runtime_sessions (id) ON DELETE CASCADE,
    tenant_id            INTEGER NOT NULL,
    owner_user_id        INTEGER NOT NULL,
    request_id           TEXT NOT NULL,
    segment_id           TEXT NOT NULL REFERENCES ai_runtime_segments (id) ON DELETE CASCADE,
    first_event_sequence INTEGER NOT NULL DEFAULT 0,
    last_event_sequence  INTEGER NOT NULL DEFAULT 0,
    status               TEXT NOT NULL,
    effect_class         TEXT NOT NULL DEFAULT 'reattachable',
    effect_state         TEXT NOT NULL DEFAULT 'admitted',
    native_effect_ref    BLOB,
    execution_request    BLOB,
    created_at           TEXT NOT NULL,
    updated_at           TEXT NOT NULL,
    PRIMARY KEY (session_id, request_id)
);

CREATE TABLE IF NOT EXISTS ai_runtime_events (
    session_id          TEXT NOT NULL REFERENCES ai_runtime_sessions (id) ON DELETE CASCADE,
    tenant_id           INTEGER NOT NULL,
    owner_user_id       INTEGER NOT NULL,
    segment_id          TEXT NOT NULL REFERENCES ai_runtime_segments (id) ON DELETE CASCADE,
    sequence            INTEGER NOT NULL,
    delivery_id         TEXT NOT NULL,
    kind                TEXT NOT NULL,
    sanitized_data_json TEXT NOT NULL,
    occurred_at         TEXT NOT NULL,
    PRIMARY KEY (session_id, sequence),
    UNIQUE (session_id, delivery_id)
);
CREATE INDEX IF NOT EXISTS idx_ai_runtime_events_replay
    ON ai_runtime_events (tenant_id, owner_user_id, session_id, sequence);

CREATE TABLE IF NOT EXISTS ai_runtime_requests (
    session_id              TEXT NOT NULL REFERENCES ai_runtime_sessions (id) ON DELETE CASCADE,
    tenant_id               INTEGER NOT NULL,
    owner_user_id           INTEGER NOT NULL,
    segment_id              TEXT NOT NULL REFERENCES ai_runtime_segments (id) ON DELETE CASCADE,
    request_key             TEXT NOT NULL,
    kind                    TEXT NOT NULL,
    status                  TEXT NOT NULL,
    action                  TEXT,
    prompt                  TEXT,
    sanitized_response_json TEXT,
    decided_at              TEXT,
    created_at              TEXT NOT NULL,
    updated_at              TEXT NOT NULL,
    PRIMARY KEY (session_id, request_key)
);
)sql";

struct Column {
    std::string_view name;
    std::string_view definition;
};

Result<> addMissingColumns(sqlite::Connection& cache, std::string_view table, std::initializer_list<Column> required)
{
    std::set<std::string, std::less<>> present;
    auto columns = TRY(cache.query(fmt::format("PRAGMA table_info({})", table)));
    while (TRY(columns.next()))
        present.emplace(columns.text(1));

    for (auto const& [name, definition] : required) {
        if (!present.contains(name))
            TRY(cache.script(fmt::format("ALTER TABLE {} ADD COLUMN {} {}", table, name, definition)));
    }
    return {};
}

Result<> ensureDocumentMetadataColumns(sqlite::Connection& cache)
{
    return addMissingColumns(cache, "docs", { { "created_at", "TEXT" }, { "created_by_id", "INTEGER" } });
}

Result<> ensureAIRuntimeSessionContextColumns(sqlite::Connection& cache)
{
    return addMissingColumns(cache, "ai_runtime_sessions", { { "resource_type", "TEXT" }, { "resource_ref", "TEXT" } });
}

Result<> ensurePendingMessageOwnerColumns(sqlite::Connection& cache)
{
    return addMissingColumns(cache, "pending_messages",
        { { "tenant_id", "INTEGER" }, { "owner_user_id", "INTEGER" }, { "api_base", "TEXT" } });
}

// The default differs from a new table's, because it is unknown whether an older turn has had side effects.
Result<> ensureAIRuntimeTurnExecutionColumns(sqlite::Connection& cache)
{
    return addMissingColumns(cache, "ai_runtime_turns",
        { { "effect_class", "TEXT NOT NULL DEFAULT 'reattachable'" },
            { "effect_state", "TEXT NOT NULL DEFAULT 'legacy_running'" }, { "native_effect_ref", "BLOB" },
            { "execution_request", "BLOB" } });
}

Result<> ensureRemoteAssistantTerminalOutboxColumns(sqlite::Connection& cache)
{
    return addMissingColumns(cache, "remote_assistant_terminal_outbox",
        { { "delivery_status", "TEXT NOT NULL DEFAULT 'pending'" }, { "delivered_at", "TEXT" },
            { "retain_until", "TEXT" } });
}

Result<> createMissingTables(sqlite::Connection& cache)
{
    return cache.script(schema);
}

// They hold all that the lists show, because what follows the body in a document's row can only be read together with
// it, pictures included.
constexpr auto documentListIndexes = R"sql(
CREATE INDEX IF NOT EXISTS idx_docs_list_created ON docs
    (tenant_id, is_archived, created_at, id, doc_space_id, created_by_id, title, summary, updated_at);
CREATE INDEX IF NOT EXISTS idx_docs_list_updated ON docs
    (tenant_id, is_archived, updated_at, doc_space_id, title, summary);
)sql";

constexpr struct {
    std::string_view name;
    Result<> (*run)(sqlite::Connection&);
} steps[] = {
    { "schema", createMissingTables },
    { "document metadata migration", ensureDocumentMetadataColumns },
    { "pending message migration", ensurePendingMessageOwnerColumns },
    { "AI runtime context migration", ensureAIRuntimeSessionContextColumns },
    { "AI runtime turn migration", ensureAIRuntimeTurnExecutionColumns },
    { "remote assistant terminal outbox migration", ensureRemoteAssistantTerminalOutboxColumns },
};

} // namespace

Result<std::unique_ptr<DB>> OpenDB(Path const& path)
{
    // SQLite lets everyone read a new file, and gives its log the same permissions. The user may have chosen a folder
    // that others can open.
    std::error_code missing;
    std::filesystem::permissions(path, std::filesystem::perms(0600), missing);
    if (missing)
        (void)createFile(path, "", Access::Private);

    auto cache = TRY(DB::open(path));
    auto const context = Context::background();

    std::string_view currentStep;
    auto const migrate = [&](sqlite::Connection& connection) -> Result<> {
        for (auto const& step : steps) {
            currentStep = step.name;
            TRY(step.run(connection));
        }
        currentStep = "schema";
        return {};
    };

    // Usually nothing is missing, and checking that needs no write lock, so start-up doesn't wait for another process's
    // sync.
    if (cache->view(context, migrate))
        return cache;

    // Migrate in one transaction, so that a second bridge starting at the same time finds the schema complete.
    currentStep = "schema";
    if (auto const done = cache->write(context, migrate); !done)
        return fail(done.error().within(currentStep));
    return cache;
}

Result<> indexDocumentLists(Context const& context, DB& cache)
{
    auto const create = [](sqlite::Connection& connection) { return connection.script(documentListIndexes); };
    return cache.view(context, create) ? Result<>() : cache.write(context, create); // as in OpenDB()
}

} // namespace zelvik
