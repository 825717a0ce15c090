#include "services/airuntime/adapters/opencode/pending_requests.h"

#include "base/text.h"
#include "lib/airuntimeprotocol/redaction.h"
#include "services/airuntime/provider_text.h"

#include <algorithm>

namespace zelvik::airuntime::opencode {

using namespace airuntimeprotocol;

namespace {

std::vector<std::string> textsIn(json::Value const* list)
{
    std::vector<std::string> texts;
    if (list && list->array()) {
        for (auto const& element : *list->array()) {
            if (element.text())
                texts.push_back(*element.text());
        }
    }
    return texts;
}

// The file that the call would change, or reach outside the project. The patterns of a change name it too, relative to
// a folder that OpenCode chooses.
std::vector<std::string> pathsOf(json::Value const& permission, std::string_view action)
{
    auto const* metadata = permission.find("metadata");
    auto const path = metadata ? metadata->textAt("filepath") : std::string_view();
    if (!text::isBlank(path) && text::isOneOf(action, { "edit", "external_directory" }))
        return { std::string(path) };
    return action == "edit" ? textsIn(permission.find("patterns")) : std::vector<std::string>();
}

// A command's patterns leave out its redirections and "cd", so the user gets to see the command itself.
std::string commandOf(json::Value const& permission, std::string_view action)
{
    auto const* metadata = permission.find("metadata");
    auto const command = metadata && action == "bash" ? metadata->textAt("command") : std::string_view();
    return text::isBlank(command) ? text::join(textsIn(permission.find("patterns")), "\n") : std::string(command);
}

std::set<std::string> rulesOf(json::Value const& permission, std::string_view action)
{
    auto patterns = textsIn(permission.find("always"));
    if (patterns.empty())
        patterns = textsIn(permission.find("patterns"));
    std::set<std::string> rules;
    for (auto const& pattern : patterns)
        rules.insert(fmt::format("{}\n{}", action, pattern));
    return rules;
}

std::vector<QuestionOption> optionsOf(json::Value const& question)
{
    std::vector<QuestionOption> options;
    auto const* list = question.find("options");
    for (std::size_t i = 0; list && list->array() && i < list->array()->size(); ++i) {
        if (auto label = sanitizeTextKeepingPaths((*list->array())[i].textAt("label")); !label.empty())
            options.push_back({ fmt::format("option-{}", i + 1), std::move(label) });
    }
    return options;
}

} // namespace

void SessionRules::add(std::set<std::string> const& rules)
{
    std::lock_guard lock(mutex_);
    rules_.insert(rules.begin(), rules.end());
}

bool SessionRules::cover(std::set<std::string> const& rules) const
{
    std::lock_guard lock(mutex_);
    return !rules.empty() && std::ranges::includes(rules_, rules);
}

PendingRequests::PendingRequests(ServerClient client, ExecutionRequest const& request, std::string folder,
    std::shared_ptr<SessionRules> rules, Emitter& emitter)
    : client_(std::move(client))
    , folder_(std::move(folder))
    , allowsEverything_(request.ActsUnattended())
    , rules_(std::move(rules))
    , emitter_(emitter)
{
}

void PendingRequests::addPermission(Context const& context, json::Value const& properties)
{
    std::string const id(properties.textAt("id"));
    if (id.empty())
        return;
    auto const action = text::firstNonBlank({ properties.textAt("permission"), properties.textAt("type"), "unknown" });
    Permission permission { std::string(properties.textAt("sessionID")), action, rulesOf(properties, action) };
    // When the answer can't be delivered, the user is asked after all.
    if ((allowsEverything_ || rules_->cover(permission.rules))
        && client_.replyPermission(context, permission.sessionId, id, "once"))
        return;
    requests_.put(id, std::move(permission));
    auto paths = pathsOf(properties, action);
    auto command = paths.empty() ? commandOf(properties, action) : std::string();
    ApprovalEvent approval {
        .RequestID = id,
        .Action = sanitizeTextKeepingPaths(action),
        .Reason = "OpenCode requested permission to continue",
        .Command = SanitizeApprovalCommand(command),
        .WorkingDirectory = ApprovalWorkingDirectory(folder_),
        .SupportsSession = true,
        .Paths = std::move(paths),
        .FullCommand = command,
    };
    emitter_.emit(context, EventKind::approvalRequested, { .Approval = std::move(approval) });
}

void PendingRequests::addQuestion(Context const& context, json::Value const& properties)
{
    std::string const id(properties.textAt("id"));
    if (id.empty())
        return;
    // Only the first of several questions is asked.
    auto const* questions = properties.find("questions");
    json::Value const none;
    auto const& first
        = questions && questions->array() && !questions->array()->empty() ? questions->array()->front() : none;
    auto const prompt = sanitizeTextKeepingPaths(text::firstNonBlank({ first.textAt("question"), first.textAt("prompt"),
        properties.textAt("question"), properties.textAt("prompt"), "OpenCode needs more information" }));
    requests_.put(id, Question { prompt });
    emitter_.emit(context, EventKind::questionRequested,
        { .Question = QuestionEvent { .RequestID = id, .Prompt = prompt, .Options = optionsOf(first) } });
}

Result<> PendingRequests::resolveApproval(Context const& context, ApprovalResolution const& resolution)
{
    auto const request = TRY(requests_.answer(resolution.RequestID, [&](auto const& asked) -> Result<> {
        auto const* const permission = std::get_if<Permission>(&asked);
        if (!permission)
            return fail(errRequestNotPending);
        auto const decision = text::toLower(text::trim(resolution.Decision));
        bool const allowed = text::isOneOf(decision, { "allow", "approve", "approved" });
        if (!allowed && !text::isOneOf(decision, { "deny", "reject", "rejected" }))
            return fail("OpenCode approval decision is unsupported");
        // First, because OpenCode may ask the next question before its reply to this answer arrives.
        if (allowed && text::isOneOf(resolution.Scope, { "session", "always" }))
            rules_->add(permission->rules);
        auto const reply = client_.replyPermission(
            context, permission->sessionId, resolution.RequestID, allowed ? "once" : "reject");
        return reply ? Result<>() : fail(sanitizeError(reply.error()));
    }));
    ApprovalEvent approval {
        .RequestID = resolution.RequestID,
        .Action = std::get<Permission>(request).action,
        .Decision = resolution.Decision,
        .Scope = resolution.Scope,
    };
    emitter_.emit(context, EventKind::approvalResolved, { .Approval = std::move(approval) });
    return {};
}

Result<> PendingRequests::resolveQuestion(Context const& context, QuestionResolution const& resolution)
{
    auto const request = TRY(requests_.answer(resolution.RequestID, [&](auto const& asked) -> Result<> {
        if (!std::holds_alternative<Question>(asked))
            return fail(errRequestNotPending);
        if (text::isBlank(resolution.Answer))
            return fail("OpenCode question answer is required");
        auto const reply = client_.replyQuestion(context, resolution.RequestID, resolution.Answer);
        return reply ? Result<>() : fail(sanitizeError(reply.error()));
    }));
    QuestionEvent answered { .RequestID = resolution.RequestID, .Prompt = std::get<Question>(request).prompt };
    answered.Answer = sanitizeTextKeepingPaths(resolution.Answer);
    emitter_.emit(context, EventKind::questionResolved, { .Question = std::move(answered) });
    return {};
}

} // namespace zelvik::airuntime::opencode
