#include "speech/transcribe_session.h"

#include "base/log.h"
#include "base/text.h"
#include "core/config_file.h"

#include <algorithm>

namespace zelvik::speech {
namespace {

using namespace std::chrono_literals;

constexpr auto transcribeOrphanWindow = 2min;
constexpr auto connectTimeout = 30s;
constexpr auto maxAge = 4h;
constexpr auto expiryNotice = 10min;
constexpr std::size_t maxBacklog = 60 * sampleRate;
constexpr std::size_t subscriberBuffer = 256;

// The speech server always works on 30 s, however short a segment is. So a segment that has waited for this long takes
// the following ones with it.
constexpr auto joinAfter = 5s;
constexpr std::int64_t longestRequestMs = 28'000;

transcribeEvent segmentStatus(std::string const& channel, audioSegment const& segment, std::string state)
{
    return { "status", channel, segment.startMs, segment.endMs, "", std::move(state) };
}

} // namespace

transcribeSession::transcribeSession(std::string id, std::string pin, Options options, Log& log, Clock& clock)
    : id_(std::move(id))
    , pin_(std::move(pin))
    , options_(std::move(options))
    , log_(log)
    , clock_(clock)
{
    for (auto const& name : options_.channels)
        channels_.push_back({ .name = name });
    setState("ready");
}

Result<std::shared_ptr<transcribeSession>> transcribeSession::newTranscribeSession(
    Options options, Tasks& tasks, Log& log, Clock& clock)
{
    auto id = TRY(newShutdownToken());
    auto pin = TRY(newShutdownToken());
    std::shared_ptr<transcribeSession> const session(
        new transcribeSession(std::move(id), std::move(pin), std::move(options), log, clock));

    session->timer_ = tasks.start(
        "transcription timer", [session](Context const& context) { (void)session->enforceTimeLimits(context); });
    if (session->timer_)
        session->worker_ = tasks.start("transcription", std::bind_front(&transcribeSession::run, session));
    if (!session->worker_) {
        session->timer_.cancel();
        return fail("could not start the transcription task");
    }
    return session;
}

Result<> transcribeSession::ingest(std::size_t channelIndex, std::span<std::int16_t const> samples)
{
    std::unique_lock lock(mutex_);
    if (ingestDone_)
        return fail("session finished");
    if (channelIndex >= channels_.size())
        return fail("channel index {} out of range", channelIndex);

    auto& channel = channels_[channelIndex];
    for (auto& segment : channel.seg.feed(samples))
        enqueue(channelIndex, std::move(segment));
    std::vector<audioSegment> dropped;
    while (channel.pendingSamples > maxBacklog) {
        auto const oldest = std::ranges::find_if(
            pending_, [&](Job const& job) { return job.channel == channelIndex && !job.isSilent; });
        dropped.push_back(take(oldest).segment);
        emit(segmentStatus(channel.name, dropped.back(), "overrun"));
    }
    lock.unlock();

    if (!dropped.empty()) {
        log_("[transcribe] session {} channel {} overrun: dropped {} segment(s) [{},{}]ms", id_,
            options_.channels[channelIndex], dropped.size(), dropped.front().startMs, dropped.back().endMs);
    }
    return {};
}

void transcribeSession::markIngestAttached()
{
    std::lock_guard lock(mutex_);
    ingestSeen_ = true;
}

void transcribeSession::endIngest()
{
    std::lock_guard lock(mutex_);
    endIngestLocked();
}

// Returns false if ingest had already ended.
bool transcribeSession::endIngestLocked()
{
    if (std::exchange(ingestDone_, true))
        return false;
    for (std::size_t i = 0; i < channels_.size(); ++i) {
        if (auto rest = channels_[i].seg.flush())
            enqueue(i, *std::move(rest));
    }
    work_.tryPush(true);
    return true;
}

void transcribeSession::enqueue(std::size_t channel, audioSegment segment)
{
    bool const silent = isSilent(segment.samples);
    if (!silent)
        channels_[channel].pendingSamples += segment.samples.size();
    pending_.push_back({ channel, std::move(segment), silent, clock_.steadyNow() });
    work_.tryPush(true);
}

transcribeSession::Job transcribeSession::take(Jobs::iterator position)
{
    auto job = std::move(*position);
    pending_.erase(position);
    if (!job.isSilent)
        channels_[job.channel].pendingSamples -= job.segment.samples.size();
    return job;
}

// Adds what follows on the channel, up to the last sound that fits into one request.
void transcribeSession::joinWaiting(Job& job)
{
    auto& [startMs, endMs, samples] = job.segment;
    auto lastMs = endMs;
    for (auto const& [channel, segment, silent, cutAt] : pending_) {
        if (channel == job.channel && !silent && segment.endMs - startMs <= longestRequestMs)
            lastMs = segment.endMs;
    }
    while (endMs < lastMs) {
        auto const next = take(std::ranges::find(pending_, job.channel, &Job::channel)).segment;
        samples.insert(samples.end(), next.samples.begin(), next.samples.end());
        endMs = next.endMs;
    }
}

transcribeSession::Subscription transcribeSession::subscribe()
{
    auto live = std::make_shared<Queue<transcribeEvent>>(subscriberBuffer);
    std::lock_guard lock(mutex_);
    subscriberSeen_ = true;
    std::erase_if(subscribers_, [](auto const& subscriber) { return subscriber.expired(); });
    if (done_)
        live->close();
    else
        subscribers_.push_back(live);
    return { events_, std::move(live) };
}

bool transcribeSession::isDone() const
{
    std::lock_guard lock(mutex_);
    return done_;
}

bool transcribeSession::isInUse() const
{
    std::lock_guard lock(mutex_);
    if (done_)
        return false;
    if (!ingestSeen_ && !subscriberSeen_)
        return clock_.steadyNow() - startedAt_ < connectTimeout;
    bool const receivesAudio = ingestSeen_ && !ingestDone_;
    return receivesAudio
        || !std::ranges::all_of(subscribers_, [](auto const& subscriber) { return subscriber.expired(); });
}

void transcribeSession::cancel()
{
    worker_.cancel();
    (void)worker_.join();
}

void transcribeSession::run(Context const& context)
{
    while (auto const job = nextJob(context))
        transcribe(context, *job);
    finish();
}

// Waits for a segment. Returns nothing when there will be none, or when the context ends.
std::optional<transcribeSession::Job> transcribeSession::nextJob(Context const& context)
{
    while (!context.ended()) {
        std::unique_lock lock(mutex_);
        if (!pending_.empty()) {
            auto job = take(pending_.begin());
            if (!job.isSilent && clock_.steadyNow() - job.cutAt > joinAfter)
                joinWaiting(job);
            setState("transcribing");
            emit(segmentStatus(options_.channels[job.channel], job.segment, "transcribing"));
            return job;
        }
        setState("ready");
        if (ingestDone_)
            break;
        lock.unlock();
        (void)work_.pop(context);
    }
    return std::nullopt;
}

void transcribeSession::transcribe(Context const& context, Job const& job)
{
    if (job.isSilent) // it would cost as much time as speech
        return;
    auto const& segment = job.segment;
    auto const& channel = options_.channels[job.channel];
    auto const text = options_.transcribe(context, encodeWAV(segment.samples));
    if (!text && !context.ended()) {
        log_("[transcribe] session {} channel {} segment [{},{}]ms failed: {}", id_, channel, segment.startMs,
            segment.endMs, text.error().text());
        std::lock_guard lock(mutex_);
        emit(segmentStatus(channel, segment, "segment-error"));
    } else if (text && !text::isBlank(*text)) {
        std::lock_guard lock(mutex_);
        emit({ "segment", channel, segment.startMs, segment.endMs, std::string(text::trim(*text)) });
    }
}

void transcribeSession::finish()
{
    timer_.cancel();
    (void)timer_.join();
    log_("[transcribe] session {} finished", id_);
    {
        std::lock_guard lock(mutex_);
        ingestDone_ = done_ = true;
        channels_.clear();
        pending_.clear();
        emit({ .Type = "done" });
        for (auto const& subscriber : std::exchange(subscribers_, {})) {
            if (auto const queue = subscriber.lock())
                queue->close();
        }
    }
    if (options_.onFinished)
        options_.onFinished();
}

void transcribeSession::reapIfNeverAttached()
{
    std::unique_lock lock(mutex_);
    if (ingestSeen_ || !endIngestLocked())
        return;
    lock.unlock();
    log_("[transcribe] session {} reaped: no ingest attached within {}m0s", id_, transcribeOrphanWindow.count());
}

void transcribeSession::announceExpiry()
{
    std::lock_guard lock(mutex_);
    if (!ingestDone_)
        emit({ .Type = "status", .State = "expiring" });
}

Result<> transcribeSession::enforceTimeLimits(Context const& context)
{
    TRY(clock_.sleep(context, startedAt_ + transcribeOrphanWindow - clock_.steadyNow()));
    reapIfNeverAttached();
    TRY(clock_.sleep(context, startedAt_ + maxAge - expiryNotice - clock_.steadyNow()));
    announceExpiry();
    TRY(clock_.sleep(context, startedAt_ + maxAge - clock_.steadyNow()));
    log_("[transcribe] session {} reached max age; ending ingest", id_);
    endIngest();
    return {};
}

void transcribeSession::setState(std::string_view state)
{
    if (std::exchange(state_, state) != state)
        emit({ .Type = "status", .State = std::string(state) });
}

void transcribeSession::emit(transcribeEvent const& event)
{
    events_.push_back(event);
    for (auto const& subscriber : subscribers_) {
        if (auto const queue = subscriber.lock())
            queue->tryPush(event);
    }
}

} // namespace zelvik::speech
