// Finds the coding tools (Claude Code, Codex, Cursor agent, OpenCode) and says how to start them: on this computer or
// inside WSL. Features share one launcher, which the hub owns; all its functions are thread-safe.
//
// A tool is named "claude", "codex", "cursor" or "opencode". Any other name means Claude Code.
#pragma once

#include "core/device_state.h"
#include "launch/environment.h"

#include <mutex>

namespace zelvik {
class Log;
}

namespace zelvik::launch {

// How a tool is started.
struct cliLaunchMode {
    bool found = false;
    bool viaWSL = false;     // inside WSL, through wsl.exe
    std::string hostPath;    // the program that was found on this computer
    std::string distro;      // the WSL distribution; empty means the default one
    std::string binOverride; // the program that the developer environment names

    bool operator==(cliLaunchMode const&) const = default;
};

// The name of the tool's program: "cursor-agent" for "cursor", else the tool's own name.
std::string cliBinary(std::string_view cli);

// The program that the developer environment names for the tool, trimmed; empty if it names none.
std::string overridePath(DevEnvironment const&, std::string_view cli);

// For the user, when a tool was not found.
std::string cliNotFoundMessage(std::string_view cli);

// A path in the form that the tool needs: inside WSL a drive path becomes one below /mnt.
std::string cliExecutablePath(cliLaunchMode const&, std::string_view path);

class ToolLauncher {
public:
    enum class Input {
        None,  // a tool inside WSL reads from /dev/null
        Piped, // the tool reads what its caller writes
    };

    ToolLauncher(Log& log, Environment environment, DevEnvironment devEnv = {});

    Environment const& environment() const { return environment_; }
    Log& log() const { return log_; }

    // Where the user wants the tools to be found. Forgets the tools found so far.
    void setDevEnvOverride(DevEnvironment);
    DevEnvironment currentDevEnv() const;

    // Call this after a tool was installed.
    void resetCLILaunchCache();

    // Takes up to 12 s for a tool that is missing or not found yet; found tools are remembered. Not found when the
    // context ends.
    cliLaunchMode resolveCLILaunch(Context const&, std::string_view cli);

    // Where the tool was found, or why not.
    struct Diagnosis {
        bool found = false;
        std::string text;
    };
    Diagnosis cliDiag(Context const&, std::string_view cli);

    // The command that starts a tool with this launcher's environment; the caller may set its folder, input and
    // environment. Fails when cmd.exe would have to start the tool and would not pass an argument on unchanged.
    Result<Command> cliCommandArgv(
        cliLaunchMode const&, Input, std::string_view cli, std::vector<std::string> arguments) const;
    Result<Command> newCLICommandWithInput(
        Context const&, std::string_view cli, std::vector<std::string> arguments, Input);

    // A complete environment for Command::environment: this launcher's, the extra entries ("NAME=value") and the secret
    // with which the tool's MCP server calls the bridge. Inside WSL the tool sees the extra entries too.
    std::vector<std::string> cliChildEnv(cliLaunchMode const&, std::vector<std::string> extra) const;

private:
    cliLaunchMode discover(Context const&, std::string_view cli) const;

    Environment const environment_;
    Log& log_;

    mutable std::mutex devEnvMu_; // guards devEnv_
    DevEnvironment devEnv_;
    std::mutex cliLaunchMu_;                              // guards the fields below; never held while searching
    std::map<std::string, cliLaunchMode> cliLaunchCache_; // found tools, by program
    std::uint64_t resets_ = 0;                            // a search that began before a reset is not remembered
};

} // namespace zelvik::launch
