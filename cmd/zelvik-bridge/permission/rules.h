// Decides tool calls by rules, without asking anybody.
#pragma once

#include "permission/posture.h"
#include "permission/signals.h"

#include <memory>

namespace re2 {
class RE2;
}

namespace zelvik::permission {

namespace Verdict {
inline constexpr char allow[] = "allow";
inline constexpr char deny[] = "deny";
inline constexpr char ask[] = "ask"; // the user decides
}

// Every condition that is set must hold.
struct ruleMatch {
    std::vector<std::string> Tools; // any of them
    std::string PathScope;          // one of the call's scopes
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

struct RuleResult {
    std::string Verdict;
    std::string Reason;
};

struct permissionRuleset {
    std::vector<permissionRule> SafetyFloor; // tried first, under every posture
    std::map<std::string, std::vector<permissionRule>, std::less<>> Postures;

    // The first rule that matches; without one, the user is asked. The safety floor also judges each step of a command,
    // and can only make the verdict stricter.
    RuleResult evaluate(std::string_view posture, permissionSignals const&) const;

    // What the user allows for the rest of the session with a call that the rules ask about. Where they ask only
    // because of a "cd", that is the folder.
    std::vector<std::string> sessionSignatures(std::string_view posture, permissionSignals const&) const;
};

permissionRuleset const& defaultRuleset();

// An organisation's rules, as JSON. The result has its own floor and postures only.
Result<permissionRuleset> parseRuleset(std::string_view json);
Result<> checkRuleset(std::string_view json);

// The rules in force for that JSON: its floor comes after the built-in one, and its postures replace the built-in ones.
// Falls back to the built-in rules if the JSON is blank or invalid.
permissionRuleset rulesetInForce(std::string_view json);

} // namespace zelvik::permission
