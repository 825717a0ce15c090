// Decides the permission requests and questions of coding agents: by rule, by what the user has allowed for the
// session, or by asking the user.
#pragma once

#include "base/tasks.h"
#include "permission/needs_input.h"
#include "permission/ruleset.h"

#include <set>

namespace zelvik::permission {

struct permissionAsk {
    std::string SessionKey; // of approvals for the session: the cloud conversation's id, else the run's
    std::string GenKey;     // of the generation that shows the request: the run's id, else the conversation's
    std::string Posture;
    std::string Kind = "permission"; // or "clarification", a question that no rule decides
    permissionSignals Signals;
    std::string Question; // this and the quick-pick answers belong to clarifications
    std::vector<std::string> Options;

    bool isClarification() const { return Kind == "clarification"; }
};

struct permissionDecision {
    std::string Verdict; // "allow" or "deny"
    std::string Scope;   // "session" also allows what has the same signature from now on
    std::string Reason;
    std::string Answer;        // to a clarification
    json::Object UpdatedInput; // the user's replacement of the tool's input; empty for none

    static constexpr auto fields = json::fields(json::field("verdict", &permissionDecision::Verdict),
        json::optional("scope", &permissionDecision::Scope), json::optional("reason", &permissionDecision::Reason),
        json::optional("answer", &permissionDecision::Answer),
        json::optional("updatedInput", &permissionDecision::UpdatedInput));
};

// A request that waits for the user.
struct pendingPermission {
    std::string ReqID;
    std::string Signature;
    std::string Reason; // the rule's
    permissionAsk Ask;
    std::shared_ptr<Queue<permissionDecision>> Decision;

    std::string frame() const; // the event "permission_request"
};

// Thread-safe. Its lock is a leaf, so callers may hold their own.
class permissionBroker {
public:
    permissionBroker(std::function<permissionRuleset()> ruleset, Tasks& tasks, Clock& clock)
        : ruleset_(std::move(ruleset))
        , tasks_(tasks)
        , clock_(clock)
    {
    }

    // Waits without a limit for the user's decision; a context that ends first denies. The generation, which may be
    // null, shows the request to clients that are attached now; later ones get it from pendingFor().
    permissionDecision request(Context const&, std::shared_ptr<generation::activeGen> const& generation,
        std::optional<needsInputNotify>, permissionAsk);

    // Delivers the user's decision. False if no such request is held.
    bool resolve(std::string_view requestId, permissionDecision);

    // Denies all requests of a run that was stopped, and returns their number.
    std::size_t cancelGen(std::string_view genKey);

    std::vector<pendingPermission> pendingFor(std::string_view genKey) const;
    bool isPending(std::string_view requestId) const;

private:
    permissionDecision hold(Context const&, std::shared_ptr<generation::activeGen> const&,
        std::optional<needsInputNotify>, pendingPermission);
    Task startWatch(needsInputNotify, pendingPermission const&);

    std::function<permissionRuleset()> const ruleset_;
    Tasks& tasks_;
    Clock& clock_;

    mutable std::mutex mutex_; // guards what follows
    std::map<std::string, pendingPermission, std::less<>> pending_;
    std::map<std::string, std::set<std::string>> allowlist_; // signatures by session key
};

} // namespace zelvik::permission
