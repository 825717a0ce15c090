#include "services/airuntime/adapters/codex/interactions.h"

#include "base/text.h"
#include "lib/airuntimeprotocol/redaction.h"
#include "services/airuntime/adapters/codex/event_data.h"

#include <algorithm>

namespace zelvik::airuntime::codex {

using namespace airuntimeprotocol;
using json::Object;

namespace {

constexpr std::string_view defaultPrompt = "Codex needs more information.";

bool isSessionDecision(json::Value const& decision)
{
    auto name = text::toLower(decision.text() ? *decision.text() : "");
    std::erase_if(name, [](char c) { return c == '_' || c == '-' || c == ' '; });
    return text::isOneOf(name, { "acceptforsession", "approveforsession", "alwaysallow" });
}

bool allows(ApprovalResolution const& resolution)
{
    return text::isOneOf(resolution.Decision, { "allow", "accept" });
}

} // namespace

std::string_view approvalAction(std::string_view method)
{
    static std::map<std::string_view, std::string_view> const actions {
        { "item/commandExecution/requestApproval", "command execution" },
        { "item/fileRead/requestApproval", "file read" },
        { "item/fileChange/requestApproval", "file change" },
        { "item/permissions/requestApproval", "permission grant" },
        { "execCommandApproval", "command execution" },
        { "applyPatchApproval", "file change" },
    };
    auto const known = actions.find(method);
    return known == actions.end() ? std::string_view() : known->second;
}

bool isQuestion(std::string_view method)
{
    return text::isOneOf(method, { "item/tool/requestUserInput", "tool/requestUserInput" });
}

std::string requestIDOf(ServerRequest const& request, json::Raw const& rpcID)
{
    std::string_view id = rpcID.text;
    while (id.starts_with('"'))
        id.remove_prefix(1);
    return text::firstNonBlank(
        { request.requestId, request.approvalId, request.callId, text::trimRight(id, "\""), request.itemId });
}

bool approvalSupportsSession(ServerRequest const& request)
{
    auto const& decisions = request.availableDecisions;
    return decisions.empty() || std::ranges::any_of(decisions, isSessionDecision);
}

ApprovalEvent approvalEvent(
    std::string_view action, std::string requestID, ServerRequest const& request, std::vector<std::string> changedPaths)
{
    for (auto const& [path, change] : request.fileChanges)
        changedPaths.push_back(path);
    return {
        .RequestID = std::move(requestID),
        .Action = std::string(action),
        .Reason = sanitizeOutput(request.reason),
        .Command = SanitizeApprovalCommand(commandText(request.command)),
        .WorkingDirectory = ApprovalWorkingDirectory(request.cwd),
        .SupportsSession = approvalSupportsSession(request),
        .Paths = std::move(changedPaths),
        .FullCommand = commandText(request.command),
    };
}

QuestionEvent questionEvent(std::string requestID, ServerRequest const& request)
{
    QuestionEvent event { .RequestID = std::move(requestID), .Prompt = std::string(defaultPrompt) };
    if (request.questions.empty())
        return event;
    auto const& question = request.questions.front();
    event.Prompt = sanitize(text::firstNonBlank({ question.question, question.header, defaultPrompt }));
    for (auto const& option : question.options)
        event.Options.push_back({ std::to_string(event.Options.size()), sanitize(option.label) });
    if (!question.id.empty())
        event.RequestID = question.id;
    return event;
}

Result<json::Value> approvalResponse(PendingRequest const& request, ApprovalResolution const& resolution)
{
    bool const forSession = resolution.Scope == "session";
    if (!request.permissions) {
        auto const* const refusal = resolution.Decision == "cancel" ? "cancel" : "decline";
        auto const* const acceptance = forSession ? "acceptForSession" : "accept";
        return Object { { "decision", allows(resolution) ? acceptance : refusal } };
    }
    Object granted;
    if (allows(resolution)) {
        auto const asked = json::decode(request.permissions->text);
        if (!asked || !asked->object())
            return fail("Codex returned an invalid permission request");
        granted = *asked->object();
    }
    auto const* const scope = forSession && !granted.empty() ? "session" : "turn";
    return Object { { "permissions", std::move(granted) }, { "scope", scope } };
}

json::Value questionResponse(QuestionResolution const& resolution)
{
    Object answer { { "answers", json::Array { resolution.Answer } } };
    return Object { { "answers", Object { { resolution.RequestID, std::move(answer) } } } };
}

} // namespace zelvik::airuntime::codex
