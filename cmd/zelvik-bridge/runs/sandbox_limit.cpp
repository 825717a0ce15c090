#include "runs/sandbox_limit.h"

#include <algorithm>

namespace zelvik::runs {

std::size_t activeSandboxRuns(codeAgentRegistry const& registry)
{
    return std::size_t(std::ranges::count_if(
        registry.list(), [](auto const& record) { return record.Transport == sandboxTransport && record.running(); }));
}

std::size_t sandboxLimit(Config const& config)
{
    constexpr std::size_t defaultSandboxMaxConcurrent = 2;
    return config.sandbox_max_concurrent >= 1 ? std::size_t(config.sandbox_max_concurrent)
                                              : defaultSandboxMaxConcurrent;
}

Result<> checkSandboxLimit(Config const& config, codeAgentRegistry const& registry)
{
    auto const limit = sandboxLimit(config);
    if (activeSandboxRuns(registry) < limit)
        return {};
    auto message = fmt::format(
        "the sandbox is already running {} task(s); wait for one to finish or raise the limit in settings", limit);
    return fail(Error(std::move(message), Cause::HttpStatus, 429));
}

} // namespace zelvik::runs
