#include "permission/permission_tools.h"

#include "api/daemon_client.h"
#include "base/text.h"
#include "permission/broker.h"
#include "platform/system.h"

namespace zelvik::permission {

using json::Object;

namespace {

std::vector<mcp::toolDefinition> makeDefinitions()
{
    auto askUser = mcp::defineTool("ask_user",
        "Ask the operator a clarifying question and wait for their answer. Use only when you are genuinely blocked by "
        "an ambiguity you cannot resolve from the repo or the task; otherwise proceed with your best judgement.",
        {
            { "question", "string", "The question to ask the user.", true },
            { "options", "array", "Optional quick-pick answers." },
        });
    askUser["inputSchema"]["properties"]["options"]["items"] = Object { { "type", "string" } };
    return {
        mcp::defineTool("request_permission",
            "Permission prompt tool. The harness calls this before a gated tool runs and it returns the user's allow "
            "or deny decision. Not for direct use.",
            {
                { "tool_name", "string", "The tool awaiting permission.", true },
                { "tool_input", "object", "The proposed tool input." },
            }),
        std::move(askUser),
    };
}

// The members of the body that the daemon reads, for the run and the conversation that this process serves.
permissionDecision postInternalPermission(Context const& context, ConfigStore const& config, Object body)
{
    auto const denied = [](std::string reason) {
        return permissionDecision { .Verdict = permissionVerdict::deny, .Reason = std::move(reason) };
    };
    if (config.snapshot().bridge_port <= 0)
        return denied("permission broker unavailable");
    body["RunID"] = environment("ZELVIK_RUN_ID");
    body["ConversationID"] = environment("ZELVIK_CONVERSATION_ID");
    auto const response = api::postToDaemon(
        context, config, { .path = "/internal/permission-request", .body = std::move(body), .timeout = {} });
    if (!response)
        return denied("permission broker unreachable");
    if (response->status != 200)
        return denied(fmt::format("permission broker error ({})", response->status));
    auto decision = json::decode<permissionDecision>(response->body);
    return decision ? *std::move(decision) : denied("invalid permission response");
}

// The input, if any, that the tool would run with.
Object proposedInput(Object const& arguments)
{
    for (auto const* key : { "tool_input", "input" }) { // coding tools send "input", whatever the schema says
        auto const entry = arguments.find(key);
        if (entry != arguments.end() && entry->second.object())
            return *entry->second.object();
    }
    return {};
}

} // namespace

std::vector<mcp::toolDefinition> PermissionTools::definitions(Context const&)
{
    static std::vector<mcp::toolDefinition> const brokerToolDefinitions = makeDefinitions();
    return brokerToolDefinitions;
}

std::optional<Result<mcp::mcpResult>> PermissionTools::call(
    Context const& context, std::string const& name, Object const& arguments)
{
    if (name == "request_permission")
        return toolRequestPermission(context, arguments);
    if (name == "ask_user")
        return toolAskUser(context, arguments);
    return std::nullopt;
}

mcp::mcpResult PermissionTools::toolRequestPermission(Context const& context, Object const& arguments) const
{
    auto input = proposedInput(arguments);
    auto decision = postInternalPermission(context, config_,
        { { "Kind", "permission" }, { "ToolName", mcp::textArg(arguments, "tool_name") }, { "ToolInput", input } });
    if (decision.Verdict == permissionVerdict::allow) {
        auto& updated = decision.UpdatedInput.empty() ? input : decision.UpdatedInput;
        return mcp::textResult(
            json::encode(Object { { "behavior", "allow" }, { "updatedInput", std::move(updated) } }));
    }
    auto const message = decision.Reason.empty() ? "Denied by the user." : decision.Reason;
    return mcp::textResult(json::encode(Object { { "behavior", "deny" }, { "message", message } }));
}

Result<mcp::mcpResult> PermissionTools::toolAskUser(Context const& context, Object const& arguments) const
{
    auto const question = mcp::textArg(arguments, "question");
    if (text::isBlank(question))
        return fail("question is required");
    json::Array options;
    if (auto const given = arguments.find("options"); given != arguments.end() && given->second.array()) {
        std::ranges::copy_if(*given->second.array(), std::back_inserter(options),
            [](auto const& option) { return option.text() != nullptr; });
    }
    auto const decision = postInternalPermission(
        context, config_, { { "Kind", "clarification" }, { "Question", question }, { "Options", std::move(options) } });
    auto const answer = text::trim(decision.Answer);
    return mcp::textResult(answer.empty() ? "(the user did not provide an answer; proceed using your best judgement)"
                                          : std::string(answer));
}

} // namespace zelvik::permission
