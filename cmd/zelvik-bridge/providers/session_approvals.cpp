/*
 * Keeps requests as asked until noteAnswer turns an "allow" for the "session" into signatures that
 * cover then accepts in that chat. cover has to see a request before its answer arrives, or the
 * answer has nothing to count for.
 */
#include "providers/session_approvals.h"

#include <algorithm>

namespace zelvik::providers {

bool SessionApprovals::cover(
    std::string const& chat, Request const& request, std::vector<std::string> const& signatures)
{
    std::lock_guard const lock(mutex_);
    if (auto const allowed = allowed_.find(chat); allowed != allowed_.end()
        && std::ranges::all_of(signatures, [&](auto const& each) { return allowed->second.contains(each); }))
        return true;
    asked_[request] = { chat, signatures };
    return false;
}

void SessionApprovals::noteAnswer(Request const& request, airuntimeprotocol::ApprovalResolution const& answer)
{
    std::lock_guard const lock(mutex_);
    // Taking the entry out lets only the first answer count: a denial or a "once" also uses it up.
    auto const asked = asked_.extract(request);
    if (asked && answer.Decision == "allow" && answer.Scope == "session")
        allowed_[asked.mapped().chat].insert(asked.mapped().signatures.begin(), asked.mapped().signatures.end());
}

void SessionApprovals::startTurn(std::string_view segmentId)
{
    std::lock_guard const lock(mutex_);
    std::erase_if(asked_, [&](auto const& entry) { return entry.first.segmentId == segmentId; });
}

} // namespace zelvik::providers
