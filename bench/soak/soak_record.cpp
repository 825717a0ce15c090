/*
 * Gathers what the client threads report and gives the checks copies, so that a check can read at
 * leisure while clients go on adding. One mutex guards the events, commits and problems.
 */
#include "soak/soak_record.h"

namespace zelvik::bench {

void SoakRecord::addEvent(std::string const& session, airuntimeprotocol::EventEnvelope const& event)
{
    std::lock_guard lock(mutex_);
    // An event told again under the same number replaces the earlier text.
    events_[session][event.Sequence] = json::encode(event);
    recentSessions_.insert(session);
}

void SoakRecord::addCommit(ToldCommit commit)
{
    std::lock_guard lock(mutex_);
    commits_.push_back(std::move(commit));
}

void SoakRecord::addProblem(std::string problem)
{
    std::lock_guard lock(mutex_);
    problems_.push_back(std::move(problem));
}

std::map<std::string, ToldEvents> SoakRecord::events() const
{
    std::lock_guard lock(mutex_);
    return events_;
}

std::map<std::string, ToldEvents> SoakRecord::takeRecentEvents()
{
    std::lock_guard lock(mutex_);
    std::map<std::string, ToldEvents> recent;
    // Empties the set for the next call. Each session comes with all its events, old ones
    // included; at() finds it because addEvent() fills both containers under one lock.
    for (auto const& session : std::exchange(recentSessions_, {}))
        recent.emplace(session, events_.at(session));
    return recent;
}

std::vector<ToldCommit> SoakRecord::commits() const
{
    std::lock_guard lock(mutex_);
    return commits_;
}

std::vector<std::string> SoakRecord::problems() const
{
    std::lock_guard lock(mutex_);
    return problems_;
}

} // namespace zelvik::bench
