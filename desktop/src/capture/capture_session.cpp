#include "capture/capture_session.h"

#include <algorithm>

namespace zelvik {

static bool has_ended(std::future<void> const& thread)
{
    return thread.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}

CaptureSession::CaptureSession(std::shared_ptr<SharedCapture> shared, CaptureTimeouts timeouts)
    : shared_(std::move(shared))
    , timeouts_(timeouts)
{
}

CaptureSession::~CaptureSession()
{
    shared_->stop.cancel();
    join_capture_threads();
    shared_->upload->finish_audio_upload();
    shared_->upload->close_audio_upload();
}

bool CaptureSession::is_running() const
{
    return !shared_->stop.context().cancelled()
        && !std::ranges::all_of(threads_, [](Thread const& thread) { return has_ended(thread.ended); });
}

Result<> CaptureSession::start(Context const& context, std::vector<CaptureChannelContext> const& channels)
{
    for (auto const& channel : channels)
        TRY(start_thread(channel));
    for (std::size_t reported = 0; reported < channels.size(); ++reported)
        TRY(next_start_report(context));
    if (shared_->state->set_capture_state({ "recording", {}, shared_->args.channels }, shared_->stop))
        return {};
    return next_start_report(context); // the error of a channel that has failed meanwhile
}

Result<> CaptureSession::continue_in(
    Context const& context, std::string_view transcription_session, std::string_view pin)
{
    return shared_->upload->continue_in(context, shared_->args.port, transcription_session, pin);
}

Result<> CaptureSession::start_thread(CaptureChannelContext channel)
{
    std::packaged_task<void()> task([channel = std::move(channel)] { run_capture_channel(channel); });
    auto ended = task.get_future();
    try {
        threads_.emplace_back(std::thread(std::move(task)), std::move(ended));
    } catch (std::system_error const& error) {
        return fail("capture start failed: {}", error.what());
    }
    return {};
}

Result<> CaptureSession::next_start_report(Context const& context)
{
    auto const report = shared_->start_reports.pop(context.withTimeout(timeouts_.start));
    if (!report && report.error().is(Cause::DeadlineExceeded))
        return fail("audio device did not start in time");
    return report ? *report : fail(report.error());
}

// The thread of a hung device is detached. It exits when the device returns and has no further effects.
void CaptureSession::join_capture_threads()
{
    auto const deadline = SteadyClock::now() + timeouts_.end;
    for (auto& [thread, ended] : threads_) {
        if (ended.wait_until(deadline) == std::future_status::ready)
            thread.join();
        else
            thread.detach();
    }
}

} // namespace zelvik
