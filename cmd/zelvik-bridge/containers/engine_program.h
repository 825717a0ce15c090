// Runs the command-line program of a container engine.
#pragma once

#include "launch/environment.h"

#include <functional>

namespace zelvik::containers {

using LineCallback = std::function<void(std::string_view)>; // without the line break; never called concurrently

enum class EngineKind { Docker, Podman };

// The functions below fail with "exit status <n>: <output>" if the program exits with an error. They kill it when the
// context ends, but not what it has started in a container.
class EngineProgram {
public:
    // The program is found in the environment's PATH, and gets the environment.
    EngineProgram(launch::Environment const& environment, EngineKind kind)
        : environment_(environment)
        , kind_(kind)
    {
    }

    EngineKind kind() const { return kind_; }
    std::string name() const { return kind_ == EngineKind::Podman ? "podman" : "docker"; }

    // Returns standard output, trimmed. The program gets these variables, too.
    Result<std::string> run(
        Context const&, std::vector<std::string> arguments, std::vector<std::string> const& variables = {}) const;

    // Passes on each line of output as it comes. The callback may be empty. An error contains only the end of the
    // output.
    Result<> stream(Context const&, std::vector<std::string> arguments, LineCallback const& onLine,
        std::size_t tailBytes = 2000, std::string input = {}) const;

private:
    launch::Environment const& environment_;
    EngineKind kind_;
};

// What the failed program wrote; empty if it wrote nothing or did not run.
std::string outputOf(Error const&);

} // namespace zelvik::containers
