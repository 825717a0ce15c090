#include "capture/audio_upload.h"

#include "base/percent.h"
#include "net/websocket.h"

namespace zelvik {

using namespace std::chrono_literals;

constexpr auto connect_timeout = 10s; // a hung bridge must not block a stop request
constexpr auto send_timeout = 5s;

static Result<std::unique_ptr<http::WebSocket>> open_socket(
    Context const& context, std::uint16_t port, std::string_view session, std::string_view pin)
{
    auto const url = fmt::format("ws://127.0.0.1:{}/transcribe/ingest?session={}&pin={}", port,
        text::percentEncode(session), text::percentEncode(pin));
    return within("could not reach the local transcription service",
        http::connectWebSocket(context.withTimeout(connect_timeout), url, { .sendTimeout = send_timeout }));
}

Result<std::unique_ptr<AudioUpload>> AudioUpload::connect(
    Context const& context, std::uint16_t port, std::string_view session, std::string_view pin)
{
    return std::make_unique<AudioUpload>(TRY(open_socket(context, port, session, pin)));
}

AudioUpload::AudioUpload(std::unique_ptr<http::WebSocket> socket)
    : socket_(std::move(socket))
{
}

AudioUpload::~AudioUpload() = default;

Result<> AudioUpload::continue_in(
    Context const& context, std::uint16_t port, std::string_view session, std::string_view pin)
{
    auto socket = TRY(open_socket(context, port, session, pin));
    {
        std::lock_guard const lock(switching_);
        if (closed_)
            return fail("the recording has ended");
        std::swap(socket_, socket);
    }
    (void)socket->sendText("end");
    socket->close(0, "");
    return {};
}

Result<> AudioUpload::send_audio_chunk(std::uint8_t channel, std::span<std::int16_t const> samples)
{
    if (closed_)
        return {};
    std::string message;
    message.reserve(1 + 2 * samples.size());
    message += static_cast<char>(channel);
    for (auto const sample : samples) {
        message += static_cast<char>(sample & 0xFF);
        message += static_cast<char>(sample >> 8);
    }
    std::shared_lock const lock(switching_);
    return within("audio upload failed", socket_->sendBinary(message));
}

void AudioUpload::finish_audio_upload()
{
    if (closed_.exchange(true))
        return;
    std::shared_lock const lock(switching_);
    (void)socket_->sendText("end");
}

void AudioUpload::close_audio_upload()
{
    closed_ = true;
    std::shared_lock const lock(switching_);
    socket_->close(0, "");
}

} // namespace zelvik
