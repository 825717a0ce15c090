// Checks whether this computer can run containers.
#pragma once

#include "containers/engine.h"

#include <optional>

namespace zelvik::containers {

inline constexpr std::uint64_t MinFreeBytes = 5ull << 30; // for the image and the workspaces

struct Check {
    std::string ID; // "daemon", "disk", "image" or "cred"
    std::string Label;
    std::string Status = "pass"; // or "warn" or "fail"
    std::string Detail;
    std::string FixIt; // what the user should do

    static constexpr auto fields = json::fields(json::field("id", &Check::ID), json::field("label", &Check::Label),
        json::field("status", &Check::Status), json::optional("detail", &Check::Detail),
        json::optional("fixIt", &Check::FixIt));
};

struct PreflightResult {
    bool OK = false; // no check has failed; warnings don't matter
    std::vector<Check> Checks;

    static constexpr auto fields
        = json::fields(json::field("ok", &PreflightResult::OK), json::field("checks", &PreflightResult::Checks));
};

struct PreflightOpts {
    Path DataDir;                   // its disk must have room; empty means the current folder
    std::optional<Check> CredCheck; // the caller's own check, added at the end
};

PreflightResult Preflight(Context const&, Client&, PreflightOpts const&);

} // namespace zelvik::containers
