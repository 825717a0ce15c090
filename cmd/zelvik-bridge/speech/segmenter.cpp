#include "speech/segmenter.h"

#include <algorithm>

namespace zelvik::speech {
namespace {

constexpr std::size_t frameLength = sampleRate / 100;
constexpr std::size_t silenceTail = 60 * frameLength;
constexpr std::size_t minCut = 120 * frameLength;
constexpr std::size_t hardCap = 800 * frameLength;
constexpr std::int64_t pauseRMS = 500;
constexpr std::int64_t silenceRMS = 100; // -50 dB; a quiet microphone has speech at -47 dB

// Whether the root mean square is below the limit.
bool isQuieter(std::span<std::int16_t const> frame, std::int64_t limit)
{
    std::int64_t squares = 0;
    for (auto const sample : frame)
        squares += sample * sample;
    return squares < limit * limit * std::ssize(frame);
}

} // namespace

bool isSilent(std::span<std::int16_t const> samples)
{
    for (; !samples.empty(); samples = samples.subspan(std::min(frameLength, samples.size()))) {
        if (!isQuieter(samples.first(std::min(frameLength, samples.size())), silenceRMS))
            return false;
    }
    return true;
}

std::vector<audioSegment> segmenter::feed(std::span<std::int16_t const> samples)
{
    buffer_.insert(buffer_.end(), samples.begin(), samples.end());
    std::vector<audioSegment> segments;
    while (buffer_.size() >= hardCap)
        segments.push_back(cut(hardCap));
    if (buffer_.size() >= minCut && endsInPause())
        segments.push_back(cut(buffer_.size()));
    return segments;
}

std::optional<audioSegment> segmenter::flush()
{
    if (buffer_.empty())
        return std::nullopt;
    return cut(buffer_.size());
}

bool segmenter::endsInPause() const
{
    for (std::size_t length = frameLength; length <= silenceTail; length += frameLength) {
        if (!isQuieter(std::span(buffer_).last(length).first(frameLength), pauseRMS))
            return false;
    }
    return true;
}

audioSegment segmenter::cut(std::size_t length)
{
    auto const count = static_cast<std::int64_t>(length);
    audioSegment segment {
        .startMs = offset_ * 1000 / sampleRate,
        .endMs = (offset_ + count) * 1000 / sampleRate,
        .samples = Samples(buffer_.begin(), buffer_.begin() + count),
    };
    buffer_.erase(buffer_.begin(), buffer_.begin() + count);
    offset_ += count;
    return segment;
}

} // namespace zelvik::speech
