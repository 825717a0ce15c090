// Cuts one channel's audio into segments: at a pause of 0.6 s once 1.2 s are buffered, and after 8 s at the latest.
// Speech that follows a long noise begins a segment.
#pragma once

#include "speech/audio.h"

#include <optional>

namespace zelvik::speech {

struct audioSegment {
    std::int64_t startMs = 0; // from the start of the channel's audio
    std::int64_t endMs = 0;
    Samples samples;
};

// Whether every frame of 10 ms is far below the quietest speech. A pause between words may be much louder.
bool isSilent(std::span<std::int16_t const>);

class segmenter {
public:
    // Returns the segments that these samples complete. A segment that ends at a pause includes the silence.
    std::vector<audioSegment> feed(std::span<std::int16_t const>);

    // Returns what is still buffered as a last segment.
    std::optional<audioSegment> flush();

private:
    std::size_t noiseBeforeSpeech() const;
    bool endsInPause() const;
    audioSegment cut(std::size_t length);

    Samples buffer_;
    std::vector<double> levels_; // the root mean square of each whole frame in the buffer
    std::int64_t offset_ = 0;    // the number of samples before the buffer
};

} // namespace zelvik::speech
