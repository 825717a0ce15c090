// What the clients have done and what they were told, for the checks.
#pragma once

#include "lib/airuntimeprotocol/event_envelope.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <set>

namespace zelvik::bench {

// One kind of work.
struct Activity {
    char const* const name;
    std::atomic<int> running = 0;
    std::atomic<int> finished = 0;
    int cutOff = 0; // how many kills came while it was running; only used by the thread that kills

    // Counts as running while this object exists.
    class Part {
    public:
        explicit Part(Activity& activity)
            : activity_(activity)
        {
            ++activity_.running;
        }
        Part(Part const&) = delete;
        ~Part() { --activity_.running; }

    private:
        Activity& activity_;
    };
};

struct Activities {
    Activity modelTurns { "Turns on a local model" };
    Activity toolTurns { "Turns on a coding tool" };
    Activity runs { "Runs that commit" };
    Activity builds { "Builds with their tests" };
    Activity permissions { "Permission requests" };
    Activity httpSearches { "Searches over HTTP" };
    Activity stdioSearches { "Searches over stdio" };
    Activity syncs { "Cloud syncs" };
    Activity settings { "Changes of a setting" };

    std::vector<Activity*> all()
    {
        return { &modelTurns, &toolTurns, &runs, &builds, &permissions, &httpSearches, &stdioSearches, &syncs,
            &settings };
    }
    bool eachHasFinished()
    {
        return std::ranges::all_of(all(), [](Activity const* activity) { return activity->finished > 0; });
    }
};

struct ToldCommit {
    std::string run;
    std::string branch;
    std::string id;
    bool isRunKept = false; // otherwise the client has discarded the run afterwards
};

// The events of one session, as JSON, by their sequence numbers.
using ToldEvents = std::map<std::uint64_t, std::string>;

// Thread-safe.
class SoakRecord {
public:
    Activities activities;

    std::string newId() { return fmt::format("soak-{}", ++ids_); }

    void addEvent(std::string const& session, airuntimeprotocol::EventEnvelope const&);
    void addCommit(ToldCommit);
    void addProblem(std::string);

    std::map<std::string, ToldEvents> events() const;
    std::map<std::string, ToldEvents> takeRecentEvents(); // of the sessions that have got events since the last call
    std::vector<ToldCommit> commits() const;
    std::vector<std::string> problems() const;

private:
    std::atomic<int> ids_ = 0;
    mutable std::mutex mutex_; // guards what follows
    std::map<std::string, ToldEvents> events_;
    std::set<std::string> recentSessions_;
    std::vector<ToldCommit> commits_;
    std::vector<std::string> problems_;
};

} // namespace zelvik::bench
