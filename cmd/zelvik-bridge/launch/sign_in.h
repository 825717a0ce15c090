// Signing in to a coding tool: the command for a terminal, and whether the user has signed in.
#pragma once

#include "launch/tool_launcher.h"

namespace zelvik::launch {

// The tool's program and its sign-in arguments.
std::vector<std::string> cliLoginCommandTokens(cliLaunchMode const&, std::string_view cli);

// For `powershell.exe -Command`.
std::string powershellLoginCommand(cliLaunchMode const&, std::string_view cli);

// For a POSIX shell. Reports the outcome and waits for Enter, so that the window stays open.
std::string posixLoginCommand(cliLaunchMode const&, std::string_view cli);

// Asks the tool's status command, then looks for its credential. May take 16 s.
bool cliSignedIn(Context const&, ToolLauncher&, std::string_view cli);

// Claude Code's own sign-in token; empty if there is none.
std::string readClaudeOAuthToken(Environment const&);

// A token is valid for hours. Claude Code renews it when it is used.
bool hasClaudeSignInExpired(Environment const&);

// The OpenAI key that Codex uses; empty if there is none, also when Codex is signed in with an account.
std::string readCodexAPIKey(Environment const&);

} // namespace zelvik::launch
