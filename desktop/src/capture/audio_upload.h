// The way of a session's sound to the bridge: one WebSocket for all channels.
#pragma once

#include "base/context.h"

#include <atomic>
#include <cstdint>
#include <span>

namespace zelvik {

namespace http {
class WebSocket;
}

// Safe from every thread; each message is sent whole. Nothing is ever read from the connection.
class AudioUpload {
public:
    // The transcription session must be open at the bridge. An error never tells its pin.
    static Result<std::unique_ptr<AudioUpload>> connect(
        Context const&, std::uint16_t port, std::string_view session, std::string_view pin);
    explicit AudioUpload(std::unique_ptr<http::WebSocket>);
    ~AudioUpload();

    // 16,000 samples a second, at least one. Does nothing once the upload has been finished or closed.
    Result<> send_audio_chunk(std::uint8_t channel, std::span<std::int16_t const> samples);

    void finish_audio_upload(); // tells the bridge that no more sound follows; once
    void close_audio_upload();

private:
    std::unique_ptr<http::WebSocket> const socket_;
    std::atomic<bool> closed_ = false;
};

} // namespace zelvik
