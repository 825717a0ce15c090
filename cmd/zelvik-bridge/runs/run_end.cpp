#include "runs/run_end.h"

#include "runs/run_record.h"

namespace zelvik::runs {

RunEnd RunEnd::of(Context const& context, Result<> const& worked, Result<> const& saved)
{
    auto const unsaved = saved ? std::string() : saved.error().text();
    if (worked)
        return { saved ? Kind::Done : Kind::Failed, unsaved };
    if (context.cancelled())
        return { Kind::Stopped, unsaved };
    if (context.deadlineExceeded())
        return { Kind::OutOfTime, saved ? "remote run time limit reached" : unsaved };
    auto const& failure = worked.error().text();
    return { Kind::Failed, saved ? failure : fmt::format("{}\n{}", failure, unsaved) };
}

char const* RunEnd::state() const
{
    if (!error.empty())
        return RunState::error;
    return kind == Kind::Done ? RunState::done : RunState::stopped;
}

Result<> guarded(std::function<Result<>()> const& function)
{
    try {
        return function();
    } catch (std::exception const& error) {
        return fail("{}", error.what());
    }
}

} // namespace zelvik::runs
