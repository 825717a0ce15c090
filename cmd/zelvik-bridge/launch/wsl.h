// The Windows Subsystem for Linux, where a user's development tools may be installed. Without wsl.exe every question is
// answered with "no".
#pragma once

#include "base/log.h"
#include "launch/environment.h"

namespace zelvik::launch {

// Converts a drive path: "C:\Users\me" becomes "/mnt/c/Users/me". Other paths are returned unchanged.
std::string wslPath(std::string_view path);

// The arguments with which wsl.exe runs a command in a login shell. An empty distribution is the default one.
std::vector<std::string> wslLoginArgv(Environment const&, std::string_view distro, std::string_view command);

struct WslProbeResult {
    bool ok = false;    // it exited with status 0 within eight seconds
    std::string output; // standard output and standard error, trimmed
};

enum class ProbeOutput {
    Logged,
    Secret, // never logged
};

// Runs wsl.exe. A failure is logged under the label, with the start of the output; a computer without WSL is none.
WslProbeResult wslProbe(Context const&, Environment const&, Log&, std::string_view label,
    std::vector<std::string> arguments, ProbeOutput = ProbeOutput::Logged);

// Whether the login shell of the distribution finds the program.
bool wslHasBinaryInDistro(
    Context const&, Environment const&, Log&, std::string_view program, std::string_view distro = {});

// The installed distributions. Runs wsl.exe on every call, with a four-second timeout.
std::vector<std::string> wslDistros(Context const&, Environment const&);

} // namespace zelvik::launch
