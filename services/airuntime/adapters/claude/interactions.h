// The approvals and questions of one session that wait for the user.
#pragma once

#include "base/result.h"

#include <map>
#include <mutex>
#include <string>

namespace zelvik::airuntime::claude {

struct Interaction {
    enum class Kind { Approval, Question };
    Kind kind;
    std::string subject; // the action or the prompt
};

class Interactions {
public:
    enum class Added { New, Again, Conflict };

    // A request may be announced twice, but its id can't stand for a request of the other kind as well.
    Added add(std::string const& requestId, Interaction interaction)
    {
        std::lock_guard lock(mutex_);
        auto const [entry, isNew] = waiting_.try_emplace(requestId, interaction);
        if (isNew)
            return Added::New;
        return entry->second.kind == interaction.kind ? Added::Again : Added::Conflict;
    }

    // Removes the request, so that only one answer is sent. Add it again if sending fails.
    Result<Interaction> take(std::string const& requestId, Interaction::Kind kind)
    {
        std::lock_guard lock(mutex_);
        auto const entry = waiting_.find(requestId);
        if (entry == waiting_.end() || entry->second.kind != kind)
            return fail("Claude interaction request is not pending");
        return std::move(waiting_.extract(entry).mapped());
    }

private:
    std::mutex mutex_;                           // guards waiting_
    std::map<std::string, Interaction> waiting_; // by request id
};

} // namespace zelvik::airuntime::claude
