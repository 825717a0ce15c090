// What the user has allowed for the rest of a chat. The coding tools themselves forget it when a turn ends, and cover
// only the very same command.
#pragma once

#include "lib/airuntimeprotocol/adapter.h"

#include <map>
#include <mutex>
#include <set>

namespace zelvik::providers {

// Holds as long as this program runs, also when the tool's process has ended. Thread-safe.
class SessionApprovals {
public:
    struct Request {
        std::string segmentId;
        std::string requestId;

        auto operator<=>(Request const&) const = default;
    };

    // Whether the user has allowed all of these in the chat (see permissionRuleset::sessionSignatures). If not, an
    // answer to the request will count for them.
    bool cover(std::string const& chat, Request const&, std::vector<std::string> const& signatures);

    void noteAnswer(Request const&, airuntimeprotocol::ApprovalResolution const&);

    // Nobody can answer requests of the segment's earlier turns any more.
    void startTurn(std::string_view segmentId);

private:
    struct Asked {
        std::string chat;
        std::vector<std::string> signatures;
    };

    std::mutex mutex_; // guards the fields below
    std::map<Request, Asked> asked_;
    std::map<std::string, std::set<std::string>> allowed_; // signatures by chat
};

} // namespace zelvik::providers
