// The rules that decide what a coding agent may do without asking.
#pragma once

#include "core/cache_schema.h"
#include "permission/signals.h"

#include <memory>
#include <optional>

namespace re2 {
class RE2;
}

namespace zelvik::permission {

namespace permissionVerdict {
inline constexpr char allow[] = "allow";
inline constexpr char deny[] = "deny";
inline constexpr char ask[] = "ask"; // the user decides
}

// "ask", "auto-accept-edits", "auto-outward", or "auto" for anything else.
std::string normalizePosture(std::string_view);

// What is set must hold; an empty one matches every call.
struct ruleMatch {
    std::vector<std::string> Tools; // any of them
    std::string PathScope;          // of at least one path
    std::optional<bool> Network;
    std::shared_ptr<re2::RE2 const> Command;
    std::int64_t SizeOver = 0;

    bool matches(permissionSignals const&) const;
};

struct permissionRule {
    ruleMatch Match;
    std::string Verdict;
    std::string Reason; // shown to the user
};

struct Ruling {
    std::string Verdict;
    std::string Reason;
};

struct permissionRuleset {
    std::vector<permissionRule> SafetyFloor; // comes first, whatever the posture
    std::map<std::string, std::vector<permissionRule>, std::less<>> Postures;

    // The first matching rule decides; without one the user is asked.
    Ruling evaluate(std::string_view posture, permissionSignals const&) const;
};

permissionRuleset const& defaultRuleset();

// Reads the cloud's rules: {safetyFloor: [rule], postures: {name: [rule]}}.
Result<permissionRuleset> parseRuleset(std::string_view json);

// The rules in force: the synced ones behind the built-in safety floor, else the built-in ones. A posture that the
// synced rules leave out has no rules, so it asks about everything.
permissionRuleset resolveRuleset(DB& cache);

} // namespace zelvik::permission
