// A copy of an environment. Finding and starting tools reads only this copy, so that a test can pass one of its own and
// never meets a tool, setting or key of the computer it runs on.
#pragma once

#include "platform/child_process.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik::codingtools {

class Environment {
public:
    explicit Environment(std::vector<std::string> entries); // "NAME=value"; the last entry for a name wins
    static Environment ofThisProcess();

    std::vector<std::string> const& entries() const { return entries_; }

    std::string value(std::string_view name) const; // without surrounding blanks; empty if unset

    std::optional<Path> findProgram(std::string_view name) const; // in PATH

    // A command that gets this environment, followed by the given entries.
    Command command(
        std::string program, std::vector<std::string> arguments, std::vector<std::string> const& additions = {}) const;

private:
    std::vector<std::string> entries_;
};

} // namespace zelvik::codingtools
