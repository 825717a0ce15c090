#include "runs/run_end.h"

#include "runs/run_record.h"

namespace zelvik::runs {

RunEnd RunEnd::of(Context const& context, Result<> const& worked, Result<> const& saved)
{
    bool const interrupted = !worked && context.ended();
    if (!saved) {
        auto const& reason = saved.error().text();
        return { Kind::Failed, worked || interrupted ? reason : fmt::format("{}\n{}", worked.error().text(), reason) };
    }
    if (worked)
        return {};
    if (!interrupted)
        return { Kind::Failed, worked.error().text() };
    if (context.cancelled())
        return { Kind::Stopped, {} };
    return { Kind::OutOfTime, "remote run time limit reached" };
}

char const* RunEnd::state() const
{
    switch (kind) {
    case Kind::Done:
        return RunState::done;
    case Kind::Stopped:
        return RunState::stopped;
    case Kind::Failed:
    case Kind::OutOfTime:
        break;
    }
    return RunState::error;
}

} // namespace zelvik::runs
