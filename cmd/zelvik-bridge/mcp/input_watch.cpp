#include "mcp/input_watch.h"

#include "platform/program.h"

namespace zelvik::mcp {

constexpr auto gracePeriod = std::chrono::seconds(5);

InputWatch::InputWatch(Context const& parent, int input, Clock& clock, Log& log)
    : calls_(parent)
    , watcher_(calls_.context(), log)
{
    watcher_.start("input watch", [this, input, &clock](Context const& context) {
        if (!waitForHangup(context, input))
            return;
        for (auto seen = edges_.load(); clock.sleep(context, gracePeriod); seen = edges_) {
            if (seen % 2 == 1 && seen == edges_)
                return calls_.cancel();
        }
    });
}

} // namespace zelvik::mcp
