#include "capture/capture_channel.h"

#include "capture/resampler.h"

#include <limits>

namespace zelvik {

namespace {

constexpr std::size_t chunk_size = 4000; // a quarter of a second

AudioHost::Opened open_device(CaptureChannelContext const& channel, AudioFeed& feed)
{
    auto const& session = *channel.session;
    return channel.is_system ? session.host->open_system_audio(feed)
                             : session.host->open_microphone(session.args.mic_device_id, feed);
}

// Sends whole chunks and keeps the rest. The bridge refuses messages of more than half a minute.
Result<> send_chunks(CaptureChannelContext const& channel, std::vector<std::int16_t>& samples)
{
    std::span<std::int16_t const> rest(samples);
    for (; rest.size() >= chunk_size; rest = rest.subspan(chunk_size))
        TRY(channel.session->upload->send_audio_chunk(channel.index, rest.first(chunk_size)));
    samples.erase(samples.begin(), samples.end() - std::ptrdiff_t(rest.size()));
    return {};
}

Result<> record(CaptureChannelContext const& channel, std::unique_ptr<AudioStream> stream, AudioFeed& feed)
{
    auto const& stop = channel.session->stop.context();
    ResamplerState resampler(stream->rate());
    std::vector<std::int16_t> samples;
    while (!stop.cancelled()) {
        auto block = feed.pop(stop);
        if (!block && stop.cancelled())
            break;
        if (!block)
            return fail("audio stream stopped unexpectedly");
        resample_to_16k(resampler, TRY(within("audio stream error", *std::move(block))), samples);
        TRY(send_chunks(channel, samples));
    }

    stream.reset(); // samples that are already queued are still sent
    for (auto const& block : feed.drain()) {
        if (block)
            resample_to_16k(resampler, *block, samples);
    }
    TRY(send_chunks(channel, samples));
    return samples.empty() ? Result<>() : channel.session->upload->send_audio_chunk(channel.index, samples);
}

}

void run_capture_channel(CaptureChannelContext const& channel)
{
    auto& session = *channel.session;
    AudioFeed feed(std::numeric_limits<std::size_t>::max()); // buffers audio while the bridge is busy
    auto stream = open_device(channel, feed);
    session.start_reports.tryPush(stream ? Result<>() : fail(stream.error()));
    if (!stream)
        return;

    auto const recorded = record(channel, *std::move(stream), feed);
    if (recorded)
        return;
    // Notify the pages first: sending to a hung bridge would block.
    if (!session.state->set_capture_state({ "error", recorded.error().text(), session.args.channels }, session.stop))
        return;
    session.start_reports.tryPush(recorded); // the start may still be waiting for another channel
    session.upload->finish_audio_upload();
}

} // namespace zelvik
