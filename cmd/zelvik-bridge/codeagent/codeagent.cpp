#include "codeagent/codeagent.h"

namespace zelvik::codeagent {

CodeAgent::CodeAgent(Dependencies with)
    : codexModels(with.launcher, with.runtime.clock)
    , mirror_(with.runtime.ledger, with.diagnostics, with.runtime.clock)
    , runtimeTurns_({ with.config, with.runtime, mirror_, with.permissions, with.launcher, with.diagnostics })
    , tools_(with.launcher, with.sessions, with.runtimeProfile)
    , runTasks_(running_.context(), with.log)
    , starter_({
          .config = with.config,
          .sealKey = with.sealKey,
          .launcher = with.launcher,
          .generations = with.generation.registry,
          .mirror = mirror_,
          .task = { with.runs, with.generation.answers, runtimeTurns_, tools_, with.openCode, running_.context(),
              with.runtime.clock },
          .sandbox = std::move(with.sandbox),
          .tasks = runTasks_,
          .log = with.log,
      })
    , runRoutes_(starter_, with.runs, with.generation.registry, with.permissions)
    , toolsRoute_(with.launcher, codexModels, std::move(with.inspectSandbox))
    , setupRoutes_(with.config, with.launcher, with.tasks, std::move(with.listeners))
    , permissionRoutes_(with.permissions, with.runs, with.generation.registry, with.diagnostics)
{
}

void CodeAgent::registerRoutes(api::RouteTable& routes)
{
    runRoutes_.registerRoutes(routes);
    toolsRoute_.registerRoutes(routes);
    setupRoutes_.registerRoutes(routes);
    permissionRoutes_.registerRoutes(routes);
}

void CodeAgent::stop()
{
    running_.cancel();
    runTasks_.join(std::chrono::seconds(3));
}

} // namespace zelvik::codeagent
