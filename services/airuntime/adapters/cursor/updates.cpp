#include "services/airuntime/adapters/cursor/updates.h"

#include "base/text.h"
#include "lib/airuntimeprotocol/redaction.h"
#include "services/airuntime/provider_text.h"

namespace zelvik::airuntime::cursor {

using namespace airuntimeprotocol;

namespace {

std::string_view statusOr(std::string_view status, std::string_view otherwise)
{
    status = text::trim(status);
    return status.empty() ? otherwise : status;
}

std::string planLine(std::string_view status, std::string_view content)
{
    return fmt::format("[{}] {}", statusOr(status, "unknown"), sanitizeOutput(content));
}

void emitPlan(Session& session, std::vector<std::string> const& lines)
{
    if (!lines.empty())
        session.emit(EventKind::planUpdated, { .Summary = text::join(lines, "\n") });
}

void handleChunk(Session& session, Update const& update)
{
    auto const content = json::decode<TextContent>(update.content.text);
    if (!content || content->type != "text" || content->text.empty())
        return;
    if (update.sessionUpdate == "agent_thought_chunk") {
        session.emit(EventKind::reasoningSummary, { .Summary = sanitizeOutput(content->text) });
        return;
    }
    session.appendMessage(content->text);
    session.emit(EventKind::messageDelta,
        { .Text = sanitizeDeltaForWorkspace(content->text, session.request), .Role = "assistant" });
}

std::string toolNameOf(Update const& update)
{
    auto const name = canonicalToolName(update.kind);
    return name.empty() ? sanitizeText(update.title, TextLimit::Bytes) : std::string(name);
}

void handleTool(Session& session, Update const& update)
{
    std::string const callId(text::trim(update.toolCallId));
    if (callId.empty())
        return;
    // Later updates of a call may lack its kind or have another title, so the first name stays.
    bool const isStart = update.sessionUpdate == "tool_call";
    auto const knownName = isStart ? std::nullopt : session.toolName(callId);
    auto name = knownName.value_or(toolNameOf(update));
    if (!knownName && !name.empty())
        session.setToolName(callId, name);

    auto const* kind = isStart         ? EventKind::toolStarted
        : update.status == "completed" ? EventKind::toolCompleted
        : update.status == "failed"    ? EventKind::toolFailed
                                       : nullptr;
    if (!kind)
        return;
    ToolEvent tool {
        .CallID = callId,
        .Name = name.empty() ? "tool" : std::move(name),
        .Summary = std::string(statusOr(update.status, "unknown")),
    };
    if (text::isOneOf(tool.Name, { "file-change", "command" }))
        tool.WorkingDirectory = ApprovalWorkingDirectory(session.request.ExecutionWorkingDirectory());
    session.emit(kind, { .Tool = std::move(tool) });
}

void handleUpdate(Session& session, Update const& update)
{
    if (text::isOneOf(update.sessionUpdate, { "agent_message_chunk", "agent_thought_chunk" })) {
        handleChunk(session, update);
    } else if (text::isOneOf(update.sessionUpdate, { "tool_call", "tool_call_update" })) {
        handleTool(session, update);
    } else if (update.sessionUpdate == "plan") {
        std::vector<std::string> lines;
        for (auto const& entry : update.entries)
            lines.push_back(planLine(entry.status, entry.content));
        emitPlan(session, lines);
    }
}

void handleTodos(Session& session, std::vector<PlanEntry> const& todos)
{
    std::vector<std::string> lines;
    for (auto const& todo : todos) {
        auto const& text = text::isBlank(todo.content) ? todo.title : todo.content;
        if (!text::isBlank(text))
            lines.push_back(planLine(todo.status, text));
    }
    emitPlan(session, lines);
}

} // namespace

std::string_view canonicalToolName(std::string_view kind)
{
    auto const known = text::toLower(text::trim(kind));
    if (text::isOneOf(known, { "edit", "move", "delete" }))
        return "file-change";
    if (known == "fetch")
        return "web-fetch";
    if (known == "search")
        return "search";
    return known == "execute" ? "command" : "";
}

void handleNotification(Sessions const& sessions, RPCMessage const& message)
{
    if (message.Method == "session/update") {
        auto const params = json::decode<UpdateParams>(message.Params.text);
        if (auto const session = params ? findByNativeId(sessions, params->sessionId) : nullptr;
            session && session->prompted)
            handleUpdate(*session, params->update);
    } else if (message.Method == "cursor/update_todos") {
        auto const params = json::decode<TodosParams>(message.Params.text);
        if (auto const session = params ? findByToolOrOnly(sessions, params->toolCallId) : nullptr;
            session && session->prompted)
            handleTodos(*session, params->todos);
    }
}

} // namespace zelvik::airuntime::cursor
