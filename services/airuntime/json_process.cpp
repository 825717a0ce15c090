#include "services/airuntime/json_process.h"

#include "base/json_objects.h"
#include "platform/process_tree.h"

namespace zelvik::airuntime {

struct JSONProcess::State {
    void read(std::string_view bytes)
    {
        if (!ended && !splitter.add(bytes, listeners.onObject))
            end();
    }

    void end()
    {
        if (!std::exchange(ended, true))
            listeners.onEnd();
    }

    Listeners listeners;
    json::ObjectSplitter splitter; // this and `ended` are only used by the child's listeners
    bool ended = false;
    std::unique_ptr<ChildProcess> child; // last, so that its listeners have returned before the rest is destroyed
};

JSONProcess::JSONProcess(std::unique_ptr<State> state)
    : state_(std::move(state))
{
}

JSONProcess::~JSONProcess() = default;

Result<std::unique_ptr<JSONProcess>> JSONProcess::start(Command const& command, Listeners listeners)
{
    auto state = std::make_unique<State>();
    state->listeners = std::move(listeners);
    auto whole = command;
    whole.killDescendants = true; // npm's wrappers start the real tool, and tools run commands
    state->child = TRY(ChildProcess::start(whole,
        {
            .onOutputBytes = [&state = *state](std::string_view bytes) { state.read(bytes); },
            .onErrorLine = state->listeners.onLogLine,
            .onExit = [&state = *state](Exit) { state.end(); },
        }));
    return std::unique_ptr<JSONProcess>(new JSONProcess(std::move(state)));
}

Result<> JSONProcess::write(std::string object)
{
    object += '\n';
    return state_->child->write(object);
}

bool JSONProcess::runsCommands() const
{
    return hasDescendantInOtherSession(state_->child->id());
}

void JSONProcess::kill()
{
    state_->child->kill();
    (void)state_->child->wait(Context::background());
}

} // namespace zelvik::airuntime
