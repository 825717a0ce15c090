// How the coding tool of a sandboxed run reaches its model. The user's credential stays in this process: the container
// gets a grant of the model gateway in its place.
#pragma once

#include "agentcli/command_lines.h"
#include "gateway/model_credential_gateway.h"
#include "launch/environment.h"
#include "llmserver/local_models.h"
#include "runs/run.h"

namespace zelvik::sandbox {

// What the user reads when Claude Code's sign-in can't be lent as it is, and what to do.
inline constexpr std::string_view expiredClaudeSignIn = "the Claude Code sign-in on this machine has expired";
inline constexpr std::string_view renewClaudeSignIn
    = "Send Claude Code any message in a terminal, which renews the sign-in, then try again.";

// How often and for how long a run may ask its model.
inline constexpr int maxModelRequests = 512;
inline constexpr std::chrono::hours modelAccessLifetime { 2 };

struct ModelServices {
    ConfigStore const& config;
    launch::Environment const& environment; // with the user's credentials
    gateway::modelCredentialGateway& gateway;
    llmserver::LocalModels& localModels;
};

struct ModelAccess {
    std::vector<std::string> Env; // "NAME=value", for the container
    std::string modelSlug;        // for the tool's command line, like the next one
    std::vector<std::string> toolOptions;
    int port = 0;                   // where the tool expects the server
    http::Handler server;           // the only one that the container may reach
    std::function<bool()> isUsedUp; // whether the run may ask its model no more; null if there is no limit
};

Result<ModelAccess> sandboxModelEnv(Context const&, runs::codeAgentRun const&, ModelServices const&);

// The tool with its arguments and its input. It asks for no permissions, because the container limits it.
agentcli::Invocation sandboxInvocation(agentcli::ToolTask const&, std::vector<std::string> const& toolOptions = {});

} // namespace zelvik::sandbox
