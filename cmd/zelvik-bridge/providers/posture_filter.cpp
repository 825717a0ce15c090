#include "providers/posture_filter.h"

#include "base/text.h"
#include "permission/approval_signals.h"

#include <set>

namespace zelvik::providers {

using namespace airuntimeprotocol;

namespace {

constexpr auto answerTimeout = std::chrono::seconds(10);

struct Decider {
    Context turn;
    Rules rules;
    std::weak_ptr<Adapter> adapter; // weak, because the reader of the events may outlive it
    std::string segmentId;
    std::string posture;
    std::string folder;
    std::set<std::string> answered;

    bool operator()(EventEnvelope const& event)
    {
        auto const& approval = event.Data.Approval;
        if (!approval)
            return true;
        if (event.Kind == EventKind::approvalResolved)
            return answered.erase(approval->RequestID) == 0;
        if (event.Kind != EventKind::approvalRequested || !allows(*approval))
            return true;
        answered.insert(approval->RequestID);
        return false;
    }

    bool allows(ApprovalEvent const& approval) const
    {
        auto const verdict = rules().evaluate(posture, permission::approvalSignals(approval, folder)).Verdict;
        auto const tool = verdict == permission::Verdict::allow ? adapter.lock() : nullptr;
        return tool && !turn.ended()
            && tool->ResolveApproval(turn.withTimeout(answerTimeout), segmentId,
                { .RequestID = approval.RequestID, .Decision = "allow", .Scope = "once" });
    }
};

} // namespace

std::function<bool(EventEnvelope const&)> postureFilter(Context const& turn, Rules const& rules,
    std::shared_ptr<Adapter> const& adapter, ExecutionRequest const& request, std::string const& folder)
{
    if (!rules || text::isOneOf(request.Profile, { "automation", "structured" })
        || request.WorkspaceAccess == "read-only")
        return nullptr;
    return Decider { .turn = turn,
        .rules = rules,
        .adapter = adapter,
        .segmentId = request.SegmentID,
        .posture = request.PermissionPosture,
        .folder = request.WorkingDirectory.empty() ? folder : request.WorkingDirectory,
        .answered = {} };
}

} // namespace zelvik::providers
