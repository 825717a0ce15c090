#include "llmserver/running_server.h"

#include "base/log.h"
#include "base/text.h"
#include "net/http_client.h"

namespace zelvik::llmserver {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t errorTailSize = 8192;
constexpr auto readyTimeout = 90s;
constexpr Duration firstPollInterval = 10ms; // doubles after each attempt, as a small model loads very quickly
constexpr Duration longestPollInterval = 500ms;

Error exitedEarly(Exit exit)
{
    Error const error("process exited before becoming ready");
    if (exit.succeeded())
        return error;
    return Error(exit.signal ? fmt::format("signal {}", exit.signal) : fmt::format("exit status {}", exit.status))
        .within(error.text());
}

} // namespace

Result<std::unique_ptr<runningServer>> runningServer::spawn(
    Context const& context, ServerLaunch const& launch, Log& log, Clock const& clock)
{
    std::unique_ptr<runningServer> server(new runningServer(launch));
    auto const onErrorBytes = [self = server.get(), &log](std::string_view bytes) {
        self->keepErrorOutput(bytes);
        log.writeRaw(bytes);
    };
    auto command = launch.command;
    command.killDescendants = true; // so that it doesn't outlive a killed bridge and keep the model in memory
    server->process_
        = TRY(within("start " + command.program, ChildProcess::start(command, { .onErrorBytes = onErrorBytes })));
    if (auto const ready = server->waitForHTTPReady(context, launch, clock); !ready)
        return fail(server->startFailure(launch.notReady, ready.error()));
    return server;
}

std::string runningServer::baseURL() const
{
    return fmt::format("http://127.0.0.1:{}{}", port_, basePath_);
}

bool runningServer::isRunning() const
{
    return process_->id() != 0;
}

Result<> runningServer::waitForHTTPReady(Context const& context, ServerLaunch const& launch, Clock const& clock)
{
    auto const get = [&](std::string_view basePath) {
        return http::send(context,
            { .url = fmt::format("http://127.0.0.1:{}{}{}", port_, basePath, launch.readyPath),
                .timeout = 2s,
                .redirects = 0,
                .onlyOwnServer = true });
    };
    auto const deadline = clock.steadyNow() + readyTimeout;
    for (auto interval = firstPollInterval;; interval = std::min(2 * interval, longestPollInterval)) {
        auto const response = get(basePath_);
        if (response && !launch.require200)
            return {};
        if (response && response->status == 200) {
            // A server that is healthy without the path too answers any GET request, and may not know the path.
            if (auto const plain = get(""); plain && plain->status == 200)
                basePath_.clear();
            return {};
        }
        if (response && response->status == 404 && !basePath_.empty()) { // an older version, which ignores the path
            basePath_.clear();
            continue;
        }
        if (auto const exit = process_->wait(context.withTimeout(interval)))
            return fail(exitedEarly(*exit));
        TRY(context.check());
        if (clock.steadyNow() >= deadline)
            return Context::background().withTimeout(0s).check();
    }
}

void runningServer::keepErrorOutput(std::string_view bytes)
{
    std::lock_guard lock(mutex_);
    errorTail_ += bytes;
    if (errorTail_.size() > errorTailSize)
        errorTail_.erase(0, errorTail_.size() - errorTailSize);
}

Error runningServer::startFailure(std::string_view notReady, Error const& cause)
{
    process_ = nullptr; // kills it and waits for its last output
    std::lock_guard lock(mutex_);
    auto const tail = text::trim(errorTail_);
    auto const error
        = tail.empty() ? cause : Error(fmt::format("{}; last stderr: {}", cause.text(), tail), cause.cause());
    return error.within(notReady);
}

} // namespace zelvik::llmserver
