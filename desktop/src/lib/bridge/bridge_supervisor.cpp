#include "lib/bridge/bridge_supervisor.h"

#include "base/text.h"
#include "common/app_configuration.h"
#include "common/exit_code.h"
#include "lib/bridge/bridge_stop.h"
#include "lib/bridge/stray_processes.h"

namespace zelvik {

using namespace std::chrono_literals;

constexpr Duration SHORT_RUN_LIMIT = 30s;
constexpr auto RESTART_BASE_DELAY = 500ms;
constexpr int longest_delay = 4; // times the delay is doubled

// A bridge whose port is closed answers what it has begun, and saves.
constexpr Duration last_work_limit = 15s;

static std::string_view without_end_space(std::string_view line)
{
    auto const rest = text::trim(line);
    return rest.empty() ? rest : line.substr(0, std::size_t(rest.end() - line.begin()));
}

BridgeSupervisor::BridgeSupervisor(BridgePlaces places, ShellWindow& window, Tasks& tasks, Log& log, Clock& clock)
    : places_(std::move(places))
    , folders_(BridgeFolders::resolve(places_))
    , window_(window)
    , tasks_(tasks)
    , log_(log)
    , clock_(clock)
{
}

void BridgeSupervisor::start_bridge_sidecar()
{
    std::lock_guard const lock(child_lock_);
    if (wanted_ && !wanted_->context().ended())
        return;
    wanted_ = std::make_shared<Cancellation>(shutting_down_.context());
    tasks_.start("bridge supervisor", [this, wanted = wanted_](Context const& shell) {
        OnCancel const with_the_shell(shell, [&] { wanted->cancel(); });
        keep_running(wanted->context());
    });
}

void BridgeSupervisor::shut_down()
{
    shutting_down_.cancel();
    std::lock_guard const lock(child_lock_);
    stop_child();
}

bool BridgeSupervisor::stop_for_update(Log& updater)
{
    std::lock_guard const lock(child_lock_);
    bool const runs = child_ != nullptr;
    if (runs)
        updater("[updater] shutting down bridge sidecar before installer hand-off");
    if (wanted_)
        wanted_->cancel();
    stop_child();
    return runs;
}

void BridgeSupervisor::keep_running(Context const& wanted)
{
    for (int attempt = 0; !wanted.ended();) {
        auto const started = clock_.steadyNow();
        auto const child = spawn_bridge_sidecar(wanted);
        auto const code = child ? watch_bridge_sidecar(wanted, child) : std::nullopt;
        if (wanted.ended())
            return;

        attempt = clock_.steadyNow() - started < SHORT_RUN_LIMIT ? std::min(attempt + 1, longest_delay) : 0;
        auto const delay = RESTART_BASE_DELAY * (1 << attempt);
        if (child)
            log_("[bridge] terminated code={}; restarting in {}ms", exit_code_text(code), delay.count());
        (void)clock_.sleep(wanted, delay);
    }
}

// Nothing when there is no bridge to watch: it couldn't be started, or is no longer wanted.
std::shared_ptr<ChildProcess> BridgeSupervisor::spawn_bridge_sidecar(Context const& wanted)
{
    std::lock_guard const lock(child_lock_);
    if (wanted.ended())
        return nullptr;
    auto child = start_child();
    if (!child) {
        auto const& error = child.error();
        log_("[bridge] {}: {}", error.is(Cause::NotFound) ? "sidecar binary missing" : "spawn failed", error.text());
        return nullptr;
    }
    return child_ = *std::move(child);
}

Result<std::shared_ptr<ChildProcess>> BridgeSupervisor::start_child()
{
    auto const program = TRY(places_.bridge_program());
    end_stray_bridges(program);
    end_stray_model_servers(program, folders_);
    auto const pass_on = [this](std::string_view line) { this->pass_on(line); };
    return TRY(ChildProcess::start({ .program = program,
                                       .arguments = { "--mode", "daemon", "--port", "0" },
                                       .environment = folders_.environment() },
        { .onOutputLine = pass_on, .onErrorLine = pass_on }));
}

void BridgeSupervisor::pass_on(std::string_view line)
{
    auto const whole = text::toValidUtf8(std::string(line));
    log_("[bridge] {}", without_end_space(whole));
    window_.emit("bridge-log", whole);
}

std::optional<int> BridgeSupervisor::watch_bridge_sidecar(
    Context const& wanted, std::shared_ptr<ChildProcess> const& child)
{
    auto exit = child->wait(wanted);
    {
        std::lock_guard const lock(child_lock_);
        if (child_ != child) {
            // Whoever ended the wish for a bridge has taken this one and stopped it.
        } else if (exit) {
            child_ = nullptr;
        } else {
            stop_child();
        }
    }
    if (!exit)
        exit = child->wait(Context::background());
    auto const code = exit_code(*exit);
    window_.emit("bridge-terminated", code ? json::Value(*code) : json::Value());
    return code;
}

void BridgeSupervisor::stop_child()
{
    auto const child = std::exchange(child_, nullptr);
    if (child && leaves_by_itself(*child))
        return;
    if (child) {
        log_("[bridge] graceful shutdown timed out; forcing sidecar tree exit");
        kill_bridge_tree(*child);
    }
    // One that crashed a moment ago has left its model servers to nobody.
    if (auto const program = places_.bridge_program())
        end_stray_model_servers(*program, folders_);
}

bool BridgeSupervisor::leaves_by_itself(ChildProcess& child)
{
    if (!stop_bridge_gracefully(places_.config, clock_))
        return false;
    // Its port is closed, but it may still be saving. And when ours had just begun to start, another has answered.
    auto const deadline = clock_.steadyNow() + last_work_limit;
    while (child.id() != 0 && clock_.steadyNow() < deadline)
        (void)clock_.sleep(Context::background(), 10ms);
    return child.id() == 0;
}

} // namespace zelvik
