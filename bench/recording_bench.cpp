/*
 * Measures the processor time of recording two channels, with a limit of 2 % of one core. A sound
 * server set up for the test supplies the audio, and an ingest endpoint in this process receives
 * it. The session is started before the clock is first read, so its start isn't included.
 */
#include "benchmarks.h"
#include "capture/capture_supervisor.h"
#include "capture/test_ingest.h"
#include "capture/test_sound_server.h"
#include "common/test_window.h"
#include "figures.h"

#include <ctime>

namespace zelvik::bench {

namespace {

constexpr int seconds = 10;

// Records 48 kHz stereo from a microphone and from system audio. The fake bridge runs in this process and is included.
Result<> measureRecording()
{
    // The sine plays into the null sink. The sink's monitor also feeds the remapped source, so
    // there is a signal for both channels.
    testing::SoundServer const server({ "module-null-sink sink_name=out rate=48000",
        "module-remap-source master=out.monitor rate=48000", "module-sine sink=out" });
    testing::TestIngest const ingest;
    testing::TestWindow window;
    CaptureSupervisor capture(window, pulse_audio(server.address()));
    TRY(capture.start_capture_session(
        Context::background(), { .port = ingest.port(), .channels = { "mic", "system" }, .include_system = true }));

    // Counts the processor time of all threads in this process, so the sleep below adds almost
    // nothing. 0.2 s in 10 s are 2 %.
    auto const before = std::clock();
    std::this_thread::sleep_for(std::chrono::seconds(seconds));
    auto const percent = 100 * double(std::clock() - before) / CLOCKS_PER_SEC / seconds;
    print({ .name = "Recording two channels",
        .ours = fmt::format("{:.2f} % of a core", percent),
        .theirs = "",
        .baseline = "",
        .limit = "2 %",
        .passed = percent <= 2 });
    return {};
}

Benchmark const benchmark("recording", measureRecording);

} // namespace

} // namespace zelvik::bench
