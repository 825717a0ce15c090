/*
 * Converts between raw little-endian bytes and samples, and wraps samples in a WAV header, byte by
 * byte and so independently of the machine's byte order.
 */
#include "speech/audio.h"

namespace zelvik::speech {

Samples decodeSamples(std::string_view bytes)
{
    // Without the cast a negative char would set the high bits of the sample. Bytes 0x34 0x12 give
    // 0x1234.
    auto const byte = [&](std::size_t at) { return static_cast<unsigned char>(bytes[at]); };
    Samples samples(bytes.size() / 2);
    for (std::size_t i = 0; i < samples.size(); ++i)
        samples[i] = static_cast<std::int16_t>(byte(2 * i) | byte(2 * i + 1) << 8);
    return samples;
}

std::string encodeWAV(std::span<std::int16_t const> samples)
{
    std::string wav;
    wav.reserve(44 + samples.size_bytes());
    auto const put = [&](std::size_t value, int bytes) {
        for (int i = 0; i < bytes; ++i)
            wav += static_cast<char>(value >> 8 * i);
    };
    wav += "RIFF";
    // The bytes after this field: one second has 32,000 bytes of samples, so 32,036 here and
    // 32,044 in the file.
    put(36 + samples.size_bytes(), 4);
    wav += "WAVEfmt ";
    put(16, 4); // length of the format chunk
    put(1, 2);  // PCM
    put(1, 2);  // channels
    put(sampleRate, 4);
    put(2 * sampleRate, 4); // bytes per second
    put(2, 2);              // bytes per frame
    put(16, 2);             // bits per sample
    wav += "data";
    put(samples.size_bytes(), 4);
    for (auto const sample : samples)
        put(static_cast<std::uint16_t>(sample), 2);
    return wav;
}

} // namespace zelvik::speech
