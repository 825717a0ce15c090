// Live generations and the saving of their answers, shared by the chat, the code agent and the video studio.
#pragma once

#include "base/tasks.h"
#include "generation/answer_store.h"
#include "generation/registry.h"

namespace zelvik::generation {

class Generation {
public:
    Generation(ConfigStore const& config, DB& cache, Tasks& tasks, Log& log, Clock& clock = systemClock())
        : registry(clock)
        , answers(config, cache, log, clock)
        , tasks_(tasks)
    {
    }

    void start() { tasks_.start("generation sweeper", std::bind_front(&genRegistry::runSweeper, &registry)); }

    genRegistry registry;
    AnswerStore answers;

private:
    Tasks& tasks_;
};

} // namespace zelvik::generation
