// The command lines of the coding tools, without the program itself. The launch layer finds the program and starts it.
#pragma once

#include "agentcli/project_rules.h"

#include <string>
#include <string_view>
#include <vector>

namespace zelvik::agentcli {

// What to run on which tool.
struct ToolTask {
    std::string cli; // "claude", "codex", "cursor" or "opencode"; see normalizeCLI()
    std::string model;
    std::string text;
    std::string bridgePath;     // this program as the tool sees it, for Claude Code's MCP server "zelvik"
    std::string typed;          // the part of the text that the user has written; the rest can be somebody else's
    ProjectRules rules;         // of the project, for Claude Code
    bool quotesAnswers = false; // the text repeats what a tool has answered before, as that of a follow-up
};

// The tool's session, for a conversation of several turns.
struct ToolSession {
    std::string id; // empty for none
    bool resume = false;
};

struct Invocation {
    std::vector<std::string> arguments;
    std::string input; // for the tool's standard input, which is then closed
};

std::string normalizeCLI(std::string_view);     // "claude" when blank
std::string normalizeRunMode(std::string_view); // "ask" or "edit"

// Empty when the name stands for the tool's own default.
std::string normalizeSubscriptionCLIModel(std::string_view cli, std::string_view model);

// The text up to the first white space of any kind, where the name behind an "@" ends for Claude Code.
std::string_view untilSpace(std::string_view text);

// The text as a prompt for Claude Code's program. Unchanged, it would run "/…" as a command, and add the content of
// the file that "@…" names, without asking. Only what the user has typed may name a file so, and only one of the
// project.
std::string claudePrompt(std::string_view text, std::string_view typed);

// Arguments with the task among them. It comes on standard input if it is too long for an argument, or if it can quote
// files, as that of a build and earlier answers do: every user of the computer can read a command line.
Invocation withTask(std::vector<std::string> before, ToolTask const&, std::vector<std::string> const& behind = {});
Invocation withCodexTask(std::vector<std::string> arguments, ToolTask const&); // behind "--"

// "--model" and the model, or nothing.
std::vector<std::string> cliModelFlag(std::string_view cli, std::string_view model);

// Runs that may edit files, and runs that may only read.
Invocation cliArgs(ToolTask const&);
Invocation cliAskArgs(ToolTask const&);

// A completion without tools. Like that of a chat, its prompt can hold what other users of the computer must not read,
// and they can read every command line. So it always comes on standard input.
Invocation cliCompleteArgs(ToolTask const&);

// A run that may edit files, as one turn of a thread.
Invocation cliRunInvocation(ToolTask const&, ToolSession const&);

// A run that may edit files and isn't held back by the tool's own sandbox. Only for a host that is one itself.
Invocation codexHostedArgs(ToolTask const&);

// A chat turn: the tool reads with its own tools and with Zelvik's, or answers without tools in completion mode. The
// prompt is the task's text.
Invocation cliChatInvocation(
    ToolTask const&, std::string_view reasoningEffort, bool completionMode, ToolSession const& = {});

// These add an option where the tool accepts it, and nothing for a tool without it.
std::vector<std::string> cliReasoningArgs(
    std::string_view cli, std::vector<std::string> arguments, std::string_view effort);
std::vector<std::string> cliServiceTierArgs(
    std::string_view cli, std::vector<std::string> arguments, std::string_view tier);

std::string normalizeServiceTier(std::string_view cli, std::string_view tier); // "fast" or empty

// Codex takes images as files. The names are relative to the folder in which it runs.
std::vector<std::string> codexArgsWithImages(
    std::vector<std::string> arguments, std::vector<std::string> const& images);

// As a program can get it. What a test has printed or a document says can hold a NUL, no argument and no prompt can.
Invocation withoutNuls(Invocation);

// Inserts the additions before the first "--", behind which only the task follows, or at the end.
std::vector<std::string> insertCLIArgsBeforeSeparator(
    std::vector<std::string> arguments, std::vector<std::string> const& additions);

} // namespace zelvik::agentcli
