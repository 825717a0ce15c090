// Background work with an owner, a name and an end.
#pragma once

#include "base/context.h"

#include <memory>
#include <string>
#include <vector>

namespace zelvik {

class Log;

// Every task runs on a thread of its own and gets the owner's context; it must return soon after that context ends.
// The owner ends the context, then joins.
class Tasks {
public:
    Tasks(Context context, Log& log);
    ~Tasks(); // waits for every task, without a limit

    // After join() nothing is started any more, and the answer is false.
    bool start(std::string name, std::function<void(Context const&)> work);

    // Waits until every task has returned, at most for the given time. Gives the names of those that have not: what
    // they use must then stay alive until the process leaves.
    std::vector<std::string> join(Duration limit);

private:
    struct State;
    Context context_;
    std::shared_ptr<State> state_;
};

} // namespace zelvik
