#include "capture/capture_supervisor.h"

#include "capture/capture_session.h"

namespace zelvik {

namespace {

constexpr std::size_t max_channels = 255; // a channel's number is one byte

struct SelectedChannel {
    std::uint8_t index;
    bool is_system;
};

Result<std::vector<SelectedChannel>> select_channels(CaptureStartArgs const& args)
{
    if (args.channels.empty())
        return fail("select at least one audio channel");
    if (args.channels.size() > max_channels)
        return fail("too many audio channels");
    std::vector<SelectedChannel> selected;
    for (std::size_t index = 0; index < args.channels.size(); ++index) {
        auto const& channel = args.channels[index];
        bool const is_system = channel == "system";
        if (!is_system && channel != "mic")
            return fail("unknown capture channel: {}", channel);
        if (!is_system || args.include_system)
            selected.push_back({ static_cast<std::uint8_t>(index), is_system });
    }
    if (selected.empty())
        return fail("no audio sources selected");
    return selected;
}

}

CaptureSupervisor::CaptureSupervisor(
    ShellWindow& window, std::shared_ptr<AudioHost const> host, CaptureTimeouts timeouts)
    : host_(std::move(host))
    , state_(std::make_shared<CaptureState>(window))
    , timeouts_(timeouts)
{
}

CaptureSupervisor::~CaptureSupervisor() = default;

CaptureDeviceList CaptureSupervisor::list_capture_devices() const
{
    return host_->devices();
}

Result<> CaptureSupervisor::start_capture_session(Context const& context, CaptureStartArgs const& args)
{
    auto const selected = TRY(select_channels(args));

    std::lock_guard const lock(session_lock_);
    if (session_ && session_->is_running())
        return fail("capture is already running");
    session_ = nullptr; // ended by a failure

    auto upload = TRY(AudioUpload::connect(context, args.port, args.session_id, args.pin));
    auto const shared = std::make_shared<SharedCapture>(host_, state_, args, std::move(upload));
    std::vector<CaptureChannelContext> channels;
    for (auto const& [index, is_system] : selected)
        channels.push_back({ shared, index, is_system });

    auto session = std::make_unique<CaptureSession>(shared, timeouts_);
    TRY(session->start(context, channels));
    session_ = std::move(session);
    return {};
}

Result<> CaptureSupervisor::continue_capture_session(
    Context const& context, std::string_view transcription_session, std::string_view pin)
{
    std::lock_guard const lock(session_lock_);
    if (!session_ || !session_->is_running())
        return fail("no capture is running");
    return session_->continue_in(context, transcription_session, pin);
}

void CaptureSupervisor::stop_capture_session()
{
    std::unique_lock lock(session_lock_);
    auto ending = std::move(session_);
    lock.unlock();
    ending.reset();

    // Don't overwrite the status of a session that has started meanwhile.
    lock.lock();
    if (!session_)
        state_->set_capture_state({});
}

CaptureStatus CaptureSupervisor::capture_status() const
{
    return state_->capture_status();
}

} // namespace zelvik
