// The permission requests and questions of one session, from the moment OpenCode asks until it has its answer.
#pragma once

#include "lib/airuntimeprotocol/adapter.h"
#include "services/airuntime/adapters/opencode/server_client.h"
#include "services/airuntime/emitter.h"
#include "services/airuntime/open_requests.h"

#include <set>

namespace zelvik::airuntime::opencode {

// What the user has allowed for the rest of one session. OpenCode's own "always" would also hold for every other
// session in the same folder.
class SessionRules {
public:
    void add(std::set<std::string> const& rules);
    bool cover(std::set<std::string> const& rules) const; // false for no rules

private:
    mutable std::mutex mutex_; // guards rules_
    std::set<std::string> rules_;
};

inline constexpr ErrorKind errRequestNotPending { "OpenCode request is not pending for this session" };

class PendingRequests {
public:
    // `folder` is the one that requests are shown with. The emitter must outlive this object.
    PendingRequests(ServerClient, airuntimeprotocol::ExecutionRequest const&, std::string folder,
        std::shared_ptr<SessionRules>, Emitter&);

    // Take the properties of OpenCode's event. A permission that needs no decision of the user is answered at once.
    void addPermission(Context const&, json::Value const& properties);
    void addQuestion(Context const&, json::Value const& properties);

    Result<> resolveApproval(Context const&, airuntimeprotocol::ApprovalResolution const&);
    Result<> resolveQuestion(Context const&, airuntimeprotocol::QuestionResolution const&);

private:
    struct Permission {
        std::string sessionId; // the session's own, or a sub-agent's
        std::string action;
        std::set<std::string> rules; // what an answer for the session allows
    };
    struct Question {
        std::string prompt;
    };

    ServerClient const client_;
    std::string const folder_;
    bool const allowsEverything_;
    std::shared_ptr<SessionRules> const rules_;
    Emitter& emitter_;

    OpenRequests<std::variant<Permission, Question>> requests_ { errRequestNotPending };
};

} // namespace zelvik::airuntime::opencode
