// Decides what coding agents ask for: by rules, by what the user has allowed for the session, or by asking the user.
#pragma once

#include "base/log.h"
#include "base/tasks.h"
#include "generation/active_generation.h"
#include "permission/needs_input.h"
#include "permission/rules.h"

#include <set>

namespace zelvik::permission {

struct permissionAsk {
    std::string SessionKey; // what the user allows for the session holds for this key
    std::string GenKey;     // of the run or generation that shows the request
    std::string Posture;
    std::string Kind = "permission"; // or "clarification", a question that only the user can answer
    permissionSignals Signals;
    std::string Question; // these two only for a question
    std::vector<std::string> Options;

    bool isQuestion() const { return Kind == "clarification"; }
};

// Also the JSON form of the answer to a stdio bridge.
struct permissionDecision {
    std::string Verdict;
    std::string Scope; // "session" if it holds for the rest of the session
    std::string Reason;
    std::string Answer;
    json::Object UpdatedInput; // replaces the tool's input

    bool isAllowed() const { return Verdict == Verdict::allow; }

    static constexpr auto fields = json::fields(json::field("verdict", &permissionDecision::Verdict),
        json::optional("scope", &permissionDecision::Scope), json::optional("reason", &permissionDecision::Reason),
        json::optional("answer", &permissionDecision::Answer),
        json::optional("updatedInput", &permissionDecision::UpdatedInput));
};

// A request that waits for the user.
struct pendingPermission {
    std::string ReqID;
    permissionAsk Ask;
    std::vector<std::string> Signatures; // what an approval for the session covers; empty for a question, like Reason
    std::string Reason;                  // of the rule that asks

    // The server-sent event that shows it.
    std::string frame() const;
};

// Thread-safe. No lock is held while rules are evaluated, a frame is published or somebody waits.
class permissionBroker {
public:
    // `ruleset` returns the rules in force.
    permissionBroker(std::function<permissionRuleset()> ruleset, Tasks& tasks, Clock& clock)
        : ruleset_(std::move(ruleset))
        , tasks_(tasks)
        , clock_(clock)
    {
    }

    // Returns at once if the rules or an earlier approval decide. Otherwise waits for the user, without a timeout: when
    // the context ends, the answer is a denial. The generation, which may be null, shows the request.
    permissionDecision request(
        Context const&, std::shared_ptr<generation::activeGen> const&, needsInputNotify const&, permissionAsk);

    // The user's decision. False if no such request is held.
    bool resolve(std::string_view requestId, permissionDecision);

    // Denies all requests of a stopped run and returns their number.
    std::size_t cancelGen(std::string_view genKey);

    std::vector<pendingPermission> pendingFor(std::string_view genKey) const;

private:
    struct Held;
    permissionDecision hold(
        Context const&, std::shared_ptr<generation::activeGen> const&, needsInputNotify, pendingPermission);
    bool isPending(std::string const& requestId) const;

    std::function<permissionRuleset()> const ruleset_;
    Tasks& tasks_;
    Clock& clock_;

    mutable std::mutex mutex_; // guards the fields below
    std::map<std::string, std::shared_ptr<Held>, std::less<>> pending_;
    std::map<std::string, std::set<std::string>> allowlist_; // signatures by session key
};

} // namespace zelvik::permission
