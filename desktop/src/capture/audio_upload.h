// Uploads a recording's audio to the bridge, over one WebSocket for all channels.
#pragma once

#include "base/context.h"

#include <atomic>
#include <cstdint>
#include <shared_mutex>
#include <span>

namespace zelvik {

namespace http {
class WebSocket;
}

// Thread-safe; messages are never interleaved. Never reads from the connection.
class AudioUpload {
public:
    // The transcription session must already exist in the bridge. Errors never contain the pin.
    static Result<std::unique_ptr<AudioUpload>> connect(
        Context const&, std::uint16_t port, std::string_view session, std::string_view pin);
    explicit AudioUpload(std::unique_ptr<http::WebSocket>);
    ~AudioUpload();

    // Sends what follows to another transcription session, and ends the audio of the current one. Nothing is lost.
    Result<> continue_in(Context const&, std::uint16_t port, std::string_view session, std::string_view pin);

    // Takes at least one sample, at 16 kHz. Does nothing after the upload has been finished or closed.
    Result<> send_audio_chunk(std::uint8_t channel, std::span<std::int16_t const> samples);

    void finish_audio_upload(); // sends the end-of-audio message, at most once
    void close_audio_upload();

private:
    // Guards socket_. Shared while sending, so that a session gets all of its audio before the end-of-audio message.
    std::shared_mutex switching_;
    std::unique_ptr<http::WebSocket> socket_;
    std::atomic<bool> closed_ = false;
};

} // namespace zelvik
