// How a run has ended. Decided once, when its work has returned; everything else that depends on it asks this value.
#pragma once

#include "base/context.h"

#include <string>

namespace zelvik::runs {

struct RunEnd {
    enum class Kind { Done, Failed, Stopped, OutOfTime };

    Kind kind = Kind::Done;
    std::string error; // for the user: what went wrong, if anything did

    // `worked` is what the run's work has returned, and `saved` whether the changes that it had made by then are
    // committed. Work that fails because the context has ended was stopped, or is out of time.
    static RunEnd of(Context const&, Result<> const& worked, Result<> const& saved = {});

    bool operator==(Kind other) const { return kind == other; }

    // The RunState of the run's record. A stopped run whose changes could not be committed has the state "error".
    char const* state() const;

    Result<> outcome() const { return error.empty() ? Result<>() : fail("{}", error); }
};

// Calls the function. An exception becomes an error: it must not end a run's task, or the run would count as running
// until the bridge exits.
Result<> guarded(std::function<Result<>()> const&);

} // namespace zelvik::runs
