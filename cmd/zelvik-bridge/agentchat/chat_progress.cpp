/*
 * Runs a thread beside the tool that wakes every 15 seconds and either records a status frame or,
 * after too long a silence, flags a stall and calls the given cancel. The tool's reader moves the
 * time of last activity while the thread reads it, so that time and the flag are atomic.
 * Destruction first ends the sleep and then joins the thread.
 */
#include "agentchat/chat_progress.h"

#include "base/text.h"
#include "net/http.h"

namespace zelvik::agentchat {

using namespace std::chrono_literals;

namespace {

constexpr auto interval = 15s;
constexpr auto silenceLimit = 300s;

std::string_view displayName(std::string_view cli)
{
    auto const name = text::toLower(text::trim(cli));
    return name == "codex" ? "Codex" : name == "claude" ? "Claude" : "Assistant";
}

} // namespace

std::string chatStatusFrame(std::string_view message)
{
    return http::sseFrame("status", json::encode(json::Value(json::Object { { "message", message } })));
}

CLIChatProgress::CLIChatProgress(Context const& context, std::shared_ptr<generation::activeGen> generation,
    std::string_view cli, Clock& clock, std::function<void()> cancel)
    : generation_(std::move(generation))
    , name_(displayName(cli))
    , clock_(clock)
    , cancel_(std::move(cancel))
    , start_(clock.steadyNow())
    , lastActivity_(start_)
    , running_(context)
{
    generation_->record(chatStatusFrame(fmt::format("Starting {}...", name_))); // before any output of the tool
    // The thread is the last member, so it is joined before the members that run() uses are
    // destroyed.
    thread_ = std::jthread([this] { run(); });
}

void CLIChatProgress::run()
{
    while (clock_.sleep(running_.context(), interval)) {
        auto const now = clock_.steadyNow();
        // Looked at on waking alone, so a stall is noticed up to about 15 seconds after the limit
        // has passed.
        if (now - lastActivity_.load() > silenceLimit) {
            // Set before the cancel, so that whoever sees the tool end can already read why.
            stalled_ = true;
            return cancel_();
        }
        auto const elapsed = std::chrono::round<std::chrono::seconds>(now - start_);
        generation_->record(chatStatusFrame(fmt::format("{} is working - {} seconds elapsed", name_, elapsed.count())));
    }
}

} // namespace zelvik::agentchat
