// How a run has ended. Decided once, when its work has returned; everything else that depends on it asks this value.
#pragma once

#include "base/context.h"

#include <string>

namespace zelvik::runs {

struct RunEnd {
    enum class Kind { Done, Failed, Stopped, OutOfTime };

    Kind kind = Kind::Done;
    std::string error; // for the user; empty if the run is done or was stopped

    // `worked` is what the run's work has returned, and `saved` whether the changes that it had made by then are
    // committed. Work that fails because the context has ended was stopped, or is out of time. A run whose changes
    // could not be committed has failed, whatever else happened.
    static RunEnd of(Context const&, Result<> const& worked, Result<> const& saved = {});

    bool operator==(Kind other) const { return kind == other; }

    // The RunState of the run's record.
    char const* state() const;

    // For those who only want to know whether it went wrong.
    Result<> outcome() const { return error.empty() ? Result<>() : fail("{}", error); }
};

} // namespace zelvik::runs
