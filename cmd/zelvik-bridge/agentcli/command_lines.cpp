#include "agentcli/command_lines.h"

#include "base/json.h"
#include "base/text.h"

#include <algorithm>

namespace zelvik::agentcli {
namespace {

using Arguments = std::vector<std::string>;

constexpr char wordJoiner[] = "\u2060"; // invisible, and in no path

// Codex ignores a "-c" in front of "exec" when another one follows, so this always stands behind it.
constexpr char neverAsk[] = R"(approval_policy="never")";

Arguments operator+(Arguments left, Arguments const& right)
{
    left.insert(left.end(), right.begin(), right.end());
    return left;
}

// A text that starts with "-" would be read as an option.
std::string escapedText(std::string_view text)
{
    return (text.starts_with('-') ? " " : "") + std::string(text);
}

// ---- Claude Code

// A run that edits a project follows its CLAUDE.md, but not its settings, which could send the user's sign-in to
// another address, start programs or allow what the user should be asked. An earlier run may have written them.
constexpr char editOptions[]
    = R"({"hooks":{},"disableAllHooks":true,"env":{"CLAUDE_CODE_ADDITIONAL_DIRECTORIES_CLAUDE_MD":"1"},)"
      R"("permissions":{"ask":["Bash","Read"]}})";
Arguments const editSettings { "--setting-sources", "", "--add-dir", ".", "--settings", editOptions };
// Nobody is asked in other runs, so what a project's settings allow would happen. Without them Claude Code only reads.
Arguments const readSettings { "--setting-sources", "", "--settings", R"({"hooks":{},"disableAllHooks":true})" };

// "-p", the model, the given options and the settings. The prompt follows on standard input, because every user of the
// computer can read a command line.
Invocation claudeArgs(ToolTask const& task, Arguments const& options, Arguments const& settings)
{
    return { Arguments { "-p" } + cliModelFlag("claude", task.model) + options + settings
            + Arguments { "--permission-mode", "default", "--strict-mcp-config" },
        claudePrompt(task.text) };
}

Arguments zelvikServer(ToolTask const& task)
{
    json::Object const server {
        { "type", "stdio" },
        { "command", task.bridgePath },
        { "args", json::Array { "--mode", "stdio" } },
    };
    json::Value const config = json::Object { { "mcpServers", json::Object { { "zelvik", server } } } };
    return { "--mcp-config", json::encode(config) };
}

Arguments claudeSession(ToolSession const& session)
{
    if (session.id.empty())
        return {};
    return { session.resume ? "--resume" : "--session-id", session.id };
}

Invocation claudeEditArgs(ToolTask const& task, ToolSession const& session)
{
    Invocation invocation = claudeArgs(task,
        claudeSession(session) + Arguments { "--permission-prompt-tool", "mcp__zelvik__request_permission" },
        editSettings);
    invocation.arguments = std::move(invocation.arguments) + zelvikServer(task);
    return invocation;
}

// ---- Codex

// The task follows on standard input, for the same reason.
Invocation withCodexTask(Arguments arguments, std::string_view text)
{
    return { std::move(arguments) + Arguments { "--", "-" }, std::string(text) };
}

Arguments codexExec(ToolTask const& task, std::string sandbox)
{
    return Arguments { "exec" } + cliModelFlag("codex", task.model)
        + Arguments { "--skip-git-repo-check", "--sandbox", std::move(sandbox) };
}

// "resume" has no option for the sandbox, so "exec" takes it. The text follows on standard input.
Invocation codexResumeArgs(
    ToolTask const& task, std::string sandbox, std::string_view effort, std::string const& sessionId)
{
    Arguments const arguments = Arguments { "exec", "--sandbox", std::move(sandbox), "resume" }
        + cliModelFlag("codex", task.model)
        + Arguments { "--skip-git-repo-check", "-c", neverAsk, "--json", "--", sessionId, "-" };
    return { cliReasoningArgs("codex", arguments, effort), task.text };
}

// ---- Cursor agent and OpenCode

Invocation argsWithTaskLast(ToolTask const& task, Arguments options)
{
    return { std::move(options) + cliModelFlag(task.cli, task.model) + Arguments { escapedText(task.text) } };
}

} // namespace

std::string normalizeCLI(std::string_view cli)
{
    return text::isBlank(cli) ? "claude" : text::toLower(text::trim(cli));
}

std::string normalizeRunMode(std::string_view mode)
{
    return text::equalsIgnoringCase(text::trim(mode), "ask") ? "ask" : "edit";
}

std::string normalizeSubscriptionCLIModel(std::string_view cli, std::string_view model)
{
    model = text::trim(model);
    bool const isDefault = (cli == "codex" && text::isOneOf(model, { "codex-cli", "gpt-5-codex", "default" }))
        || (cli == "claude" && text::isOneOf(model, { "claude-code-cli", "default" }));
    return isDefault ? "" : std::string(model);
}

std::string claudePrompt(std::string_view text)
{
    std::string prompt(text.starts_with('/') ? " " : "");
    for (std::size_t i = 0; i < text.size(); ++i) {
        prompt += text[i];
        // Behind a letter or an ASCII sign, as in an address, "@" names no file.
        if (text[i] == '@' && (i == 0 || text[i - 1] <= ' ' || text[i - 1] > '~'))
            prompt += wordJoiner;
    }
    return prompt;
}

std::vector<std::string> cliModelFlag(std::string_view cli, std::string_view model)
{
    std::string name = normalizeSubscriptionCLIModel(cli, model);
    if (name.empty() || !text::isOneOf(cli, { "claude", "codex", "cursor", "opencode" }))
        return {};
    return { "--model", std::move(name) };
}

Invocation cliArgs(ToolTask const& task)
{
    if (task.cli == "claude")
        return claudeEditArgs(task, {});
    if (task.cli == "codex")
        return withCodexTask(codexExec(task, "workspace-write") + Arguments { "-c", neverAsk }, task.text);
    if (task.cli == "cursor")
        return argsWithTaskLast(task, { "-p", "--force", "--output-format", "text" });
    if (task.cli == "opencode")
        return argsWithTaskLast(task, { "--pure", "run" });
    return { { escapedText(task.text) } };
}

Invocation cliAskArgs(ToolTask const& task)
{
    if (task.cli == "claude")
        return claudeArgs(task, {}, readSettings);
    if (task.cli == "codex")
        return withCodexTask(codexExec(task, "read-only"), task.text);
    if (task.cli == "cursor")
        return argsWithTaskLast(task, { "-p", "--output-format", "text" });
    return { { escapedText(task.text) } };
}

Invocation cliCompleteArgs(ToolTask const& task)
{
    if (task.cli == "codex")
        return cliAskArgs(task);
    if (task.cli != "claude")
        return { { escapedText(task.text) } };
    Invocation invocation = claudeArgs(task, {}, readSettings);
    invocation.arguments = std::move(invocation.arguments) + Arguments { "--tools", "" };
    return invocation;
}

Invocation cliRunInvocation(ToolTask const& task, ToolSession const& session)
{
    if (task.cli == "claude")
        return claudeEditArgs(task, session);
    if (task.cli != "codex")
        return cliArgs(task);
    if (session.resume)
        return codexResumeArgs(task, "workspace-write", {}, session.id);
    Invocation invocation = cliArgs(task);
    invocation.arguments = insertCLIArgsBeforeSeparator(std::move(invocation.arguments), { "--json" });
    return invocation;
}

Invocation codexHostedArgs(ToolTask const& task)
{
    return withCodexTask(Arguments { "--dangerously-bypass-approvals-and-sandbox", "exec" }
            + cliModelFlag("codex", task.model) + Arguments { "--skip-git-repo-check" },
        task.text);
}

Invocation cliChatInvocation(
    ToolTask const& task, std::string_view reasoningEffort, bool completionMode, ToolSession const& session)
{
    if (task.cli == "codex") {
        Invocation invocation;
        if (session.resume && !completionMode) {
            invocation = codexResumeArgs(task, "read-only", reasoningEffort, session.id);
        } else {
            invocation
                = withCodexTask(codexExec(task, "read-only") + Arguments { "-c", neverAsk, "--json" }, task.text);
            invocation.arguments = cliReasoningArgs("codex", std::move(invocation.arguments), reasoningEffort);
        }
        invocation.arguments = Arguments { "-a", "never" } + invocation.arguments;
        return invocation;
    }

    if (task.cli == "claude" && !completionMode) {
        Invocation invocation
            = claudeArgs(task, cliReasoningArgs("claude", {}, reasoningEffort) + claudeSession(session), readSettings);
        invocation.arguments
            = std::move(invocation.arguments) + zelvikServer(task) + Arguments { "--allowedTools", "mcp__zelvik" };
        return invocation;
    }

    Invocation invocation = completionMode ? cliCompleteArgs(task) : cliAskArgs(task);
    invocation.arguments = cliReasoningArgs(task.cli, std::move(invocation.arguments), reasoningEffort);
    return invocation;
}

std::vector<std::string> cliReasoningArgs(
    std::string_view cli, std::vector<std::string> arguments, std::string_view effort)
{
    if (effort.empty())
        return arguments;
    if (cli == "codex")
        return insertCLIArgsBeforeSeparator(
            std::move(arguments), { "-c", "model_reasoning_effort=" + text::quote(effort) });
    if (cli == "claude")
        return std::move(arguments) + Arguments { "--effort", std::string(effort) };
    return arguments;
}

std::string normalizeServiceTier(std::string_view cli, std::string_view tier)
{
    return cli == "codex" && text::equalsIgnoringCase(text::trim(tier), "fast") ? "fast" : "";
}

std::vector<std::string> cliServiceTierArgs(
    std::string_view cli, std::vector<std::string> arguments, std::string_view tier)
{
    if (normalizeServiceTier(cli, tier).empty())
        return arguments;
    return insertCLIArgsBeforeSeparator(std::move(arguments), { "-c", R"(service_tier="fast")" });
}

std::vector<std::string> codexArgsWithImages(std::vector<std::string> arguments, std::vector<std::string> const& images)
{
    std::vector<std::string> options;
    for (auto const& image : images)
        options.insert(options.end(), { "--image", image });
    return insertCLIArgsBeforeSeparator(std::move(arguments), options);
}

Invocation withoutNuls(Invocation invocation)
{
    std::erase(invocation.input, '\0');
    for (auto& argument : invocation.arguments)
        std::erase(argument, '\0');
    return invocation;
}

std::vector<std::string> insertCLIArgsBeforeSeparator(
    std::vector<std::string> arguments, std::vector<std::string> const& additions)
{
    arguments.insert(std::ranges::find(arguments, "--"), additions.begin(), additions.end());
    return arguments;
}

} // namespace zelvik::agentcli
