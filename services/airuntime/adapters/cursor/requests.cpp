/*
 * Turns what the agent asks for during a turn into events for the user, and the user's answers
 * into responses on the RPC connection. handleRequest finds the session and picks the handler by
 * method. A permission or question that needs the user is stored in the session before its event
 * goes out, together with the raw id that the later response needs, and waits there for
 * resolveApproval, resolveQuestion or cancelRequests. Plans, and the permissions of a "structured"
 * session, are answered on the spot.
 */
#include "services/airuntime/adapters/cursor/requests.h"

#include "base/text.h"
#include "lib/airuntimeprotocol/redaction.h"
#include "services/airuntime/adapters/cursor/updates.h"
#include "services/airuntime/provider_text.h"

#include <algorithm>
#include <set>

namespace zelvik::airuntime::cursor {

using namespace airuntimeprotocol;
using json::Object;

namespace {

constexpr std::int64_t methodNotFound = -32601;
constexpr std::int64_t invalidParams = -32602;
constexpr char requestEnded[] = "The request is not valid, or its session has ended";

// The request's id as text: 7 and "7" both give 7.
std::string rpcIDString(json::Raw const& id)
{
    std::string_view text = text::trimRight(text::trim(id.text), "\"");
    // For an id that is empty or only quotes, find_first_not_of gives npos. The min turns that
    // into the size, so that substr returns an empty text instead of throwing.
    return std::string(text.substr(std::min(text.find_first_not_of('"'), text.size())));
}

json::Value selected(std::string optionId)
{
    return Object { { "outcome", Object { { "outcome", "selected" }, { "optionId", std::move(optionId) } } } };
}

json::Value cancelled()
{
    return Object { { "outcome", Object { { "outcome", "cancelled" } } } };
}

// The files that the call names. Agents differ in where.
std::vector<std::string> pathsOf(ToolCall const& call)
{
    std::vector<std::string> paths;
    for (auto const& location : call.locations)
        paths.push_back(location.path);
    for (auto const& content : call.content) {
        if (!text::isBlank(content.path))
            paths.push_back(content.path);
    }
    // The raw input counts only when neither the locations nor the content gave a path. As
    // paths.empty() is tested for each key, the first key with a path also ends the search.
    for (auto const* key : { "filepath", "filePath", "file_path", "path" }) {
        if (auto const path = call.rawInput.textAt(key); paths.empty() && !text::isBlank(path))
            paths.emplace_back(path);
    }
    // unique drops only equal neighbours, so the sort has to come first. A file that stands in
    // both the locations and the content is then listed once.
    std::ranges::sort(paths);
    paths.erase(std::ranges::unique(paths).begin(), paths.end());
    return paths;
}

// What the user, or the code agent's rules, decide by.
ApprovalEvent describeApproval(ToolCall const& call, ExecutionRequest const& request)
{
    ApprovalEvent approval;
    auto const title = text::firstNonBlank({ call.title, call.kind, "Cursor tool request" });
    approval.Action = sanitizeTextForWorkspace(title, request);
    auto const tool = canonicalToolName(call.kind);
    // FullCommand keeps the text as the agent sent it, while Command is the version with secrets
    // hidden: "TOKEN=abc make" becomes "TOKEN=[redacted] make". Without a command in the raw
    // input, the title takes its place.
    if (tool == "command") {
        auto const command = call.rawInput.textAt("command");
        approval.FullCommand = text::isBlank(command) ? title : command;
        approval.Command = SanitizeApprovalCommand(approval.FullCommand);
    } else {
        approval.Paths = pathsOf(call);
    }
    // Some agents name a file change by its path alone.
    auto const kind = text::toLower(text::trim(call.kind));
    // Kind "edit" with the action ".git/hooks/pre-commit" gives "edit .git/hooks/pre-commit". An
    // action such as "Edit notes" already holds the kind and stays as it is.
    if (tool == "file-change" && !text::toLower(approval.Action).contains(kind))
        approval.Action = fmt::format("{} {}", kind, approval.Action);
    return approval;
}

void handlePermissionRequest(Session& session, RPCConnection& agent, json::Raw const& id, PermissionParams params)
{
    if (session.request.Profile == "structured") { // nobody is there to ask
        // The empty scope asks for a single permission, never a lasting one. When no option fits,
        // the answer is "cancelled", so the agent still gets its response.
        auto option = selectPermissionOption(params.options, session.request.ActsUnattended() ? "allow" : "deny", "");
        (void)agent.respond(id, option ? selected(*std::move(option)) : cancelled());
        return;
    }
    auto approval = describeApproval(params.toolCall, session.request);
    auto const rpcId = rpcIDString(id);
    // The RPC id comes first because the agent's response is tied to it; the tool call's id serves
    // only when that text is blank.
    approval.RequestID = text::firstNonBlank({ rpcId, params.toolCall.toolCallId });
    approval.WorkingDirectory = ApprovalWorkingDirectory(session.request.ExecutionWorkingDirectory());
    // Has to come before the options are moved into the pending entry below.
    approval.SupportsSession = selectPermissionOption(params.options, "allow", "session").has_value();
    // Stored before the event is emitted, as the user may answer as soon as the event is out and
    // would otherwise find nothing pending.
    session.approvals.put(approval.RequestID, { id, approval.Action, std::move(params.options) });
    session.emit(EventKind::approvalRequested, { .Approval = std::move(approval) });
}

void handleQuestionRequest(Session& session, json::Raw const& id, std::vector<Question> const& questions)
{
    // All ids are collected before the first question goes out. The group needs the full list, or
    // the first answer would already look like the last one.
    std::vector<std::string> ids;
    for (auto const& question : questions) {
        auto const given = text::trim(question.id);
        // A question without an id gets one from the request's id and its own position: the second
        // question of request 0 becomes "0-2".
        ids.push_back(given.empty() ? fmt::format("{}-{}", rpcIDString(id), ids.size() + 1) : std::string(given));
    }
    auto const group = std::make_shared<QuestionGroup>(id, ids);
    for (std::size_t i = 0; i < questions.size(); ++i) {
        QuestionEvent event {
            .RequestID = ids[i],
            .Prompt = sanitizeText(
                text::firstNonBlank({ questions[i].prompt, "Cursor needs more information." }), TextLimit::Bytes),
        };
        for (auto const& option : questions[i].options)
            event.Options.push_back({ option.id, sanitizeText(option.label, TextLimit::Bytes) });
        // The entry copies the prompt before the event is moved away in the next line, and it is
        // in place before the user can see the question.
        session.questions.put(ids[i], { event.Prompt, group });
        session.emit(EventKind::questionRequested, { .Question = std::move(event) });
    }
}

void handleCreatePlan(Session& session, RPCConnection& agent, json::Raw const& id, std::string_view plan)
{
    // A plan with nothing left after sanitizing causes no event, but the agent is still told that
    // it was accepted.
    if (auto summary = sanitizeOutput(plan); !summary.empty())
        session.emit(EventKind::planUpdated, { .Summary = std::move(summary) });
    (void)agent.respond(id, Object { { "accepted", true } });
}

} // namespace

std::optional<std::string> selectPermissionOption(
    std::vector<PermissionOption> const& options, std::string_view decision, std::string_view scope)
{
    // The words are compared exactly, so a caller has to trim and lower-case a user's decision
    // first, as resolveApproval does. An unknown word selects nothing.
    bool const allow = text::isOneOf(decision, { "allow", "accept", "approve", "approved" });
    if (!allow && !text::isOneOf(decision, { "deny", "reject", "decline" }))
        return std::nullopt;
    bool const lasting = text::isOneOf(scope, { "session", "always" });
    auto const matches = [&](PermissionOption const& option) {
        auto const text = text::toLower(option.kind + " " + option.name);
        // Refusal is tested before anything else: "Don't allow" with the kind "reject_once" holds
        // both "allow" and "once", and would otherwise pass for a single permission. When the user
        // denies, the first refusing option is taken whatever the scope.
        bool const refuses = text.contains("reject") || text.contains("deny");
        if (!allow || refuses)
            return !allow && refuses;
        bool const lasts = text.contains("always") || text.contains("session");
        // A single permission never falls back on a lasting option, nor a lasting one on a single
        // option. With only "Always allow" on offer, "allow" for "once" finds no match.
        return lasting ? lasts : !lasts && (text.contains("once") || text.contains("allow"));
    };
    auto const found = std::ranges::find_if(options, matches);
    return found == options.end() ? std::nullopt : std::optional(found->optionId);
}

void handleRequest(Sessions const& sessions, RPCConnection& agent, RPCMessage const& message)
{
    // Shares ownership, so the session outlives the handler even if its turn ends and leaves the
    // table meanwhile.
    std::shared_ptr<Session> session;
    if (message.Method == "session/request_permission") {
        auto params = json::decode<PermissionParams>(message.Params.text);
        if (params && (session = findByNativeId(sessions, params->sessionId)))
            return handlePermissionRequest(*session, agent, message.ID, *std::move(params));
    } else if (message.Method == "cursor/ask_question") {
        auto const params = json::decode<QuestionParams>(message.Params.text);
        // An empty list is refused here, because without a question no answer would ever come to
        // trigger the response.
        if (params && !params->questions.empty() && (session = findByToolOrOnly(sessions, params->toolCallId)))
            return handleQuestionRequest(*session, message.ID, params->questions);
    } else if (message.Method == "cursor/create_plan") {
        auto const params = json::decode<PlanParams>(message.Params.text);
        if (params && (session = findByToolOrOnly(sessions, params->toolCallId)))
            return handleCreatePlan(*session, agent, message.ID, params->plan);
    } else {
        return agent.refuse(message.ID, methodNotFound, "Unsupported server request");
    }
    // Reached when the parameters can't be decoded, the question list is empty or no session
    // matches.
    agent.refuse(message.ID, invalidParams, requestEnded);
}

void cancelRequests(Session& session, RPCConnection& agent)
{
    for (auto const& [id, approval] : session.approvals.takeAll())
        (void)agent.respond(approval.rpcId, cancelled());
    // Several pending questions can belong to one RPC request. The set keeps each group once, so
    // that the request is refused once and not per question.
    std::set<std::shared_ptr<QuestionGroup>> questions;
    for (auto const& [id, question] : session.questions.takeAll())
        questions.insert(question.group);
    for (auto const& group : questions)
        agent.refuse(group->rpcId, invalidParams, requestEnded);
}

Result<> resolveApproval(Session& session, RPCConnection& agent, ApprovalResolution const& resolution)
{
    auto const decision = text::toLower(text::trim(resolution.Decision));
    // The response is sent inside the callback. If that fails, TRY returns at once and no
    // approvalResolved event goes out.
    auto const approval
        = TRY(session.approvals.answer(resolution.RequestID, [&](PendingApproval const& asked) -> Result<> {
              if (decision == "cancel")
                  return agent.respond(asked.rpcId, cancelled());
              auto option = selectPermissionOption(asked.options, decision, resolution.Scope);
              if (!option)
                  return fail("Cursor approval decision is not offered by the provider");
              return agent.respond(asked.rpcId, selected(*std::move(option)));
          }));
    // A cancelled request is answered to the agent, but the user's side gets no resolved event for
    // it.
    if (decision == "cancel")
        return {};
    ApprovalEvent resolved {
        .RequestID = resolution.RequestID,
        .Action = approval.action,
        .Decision = resolution.Decision,
        .Scope = resolution.Scope,
    };
    session.emit(EventKind::approvalResolved, { .Approval = std::move(resolved) });
    return {};
}

Result<> resolveQuestion(Session& session, RPCConnection& agent, QuestionResolution const& resolution)
{
    auto const answer = text::trim(resolution.Answer);
    auto const question
        = TRY(session.questions.answer(resolution.RequestID, [&](PendingQuestion const& asked) -> Result<> {
              // Tested before the group is touched, so a blank answer can't count towards
              // completing it.
              if (answer.empty())
                  return fail("Cursor question answer is required");
              // Until the last question has its answer this only stores the text, and the agent
              // hears nothing. The last answer sends all of them in one response.
              auto answers = asked.group->addAnswer(resolution.RequestID, answer);
              return answers ? agent.respond(asked.group->rpcId, Object { { "answers", *std::move(answers) } })
                             : Result<>();
          }));
    // The agent receives the trimmed answer itself; only the event carries the sanitized text.
    QuestionEvent resolved {
        .RequestID = resolution.RequestID,
        .Prompt = question.prompt,
        .Answer = sanitizeText(answer, TextLimit::Bytes),
    };
    session.emit(EventKind::questionResolved, { .Question = std::move(resolved) });
    return {};
}

} // namespace zelvik::airuntime::cursor
