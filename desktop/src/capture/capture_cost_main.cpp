// Measures the CPU usage of recording and uploading 48 kHz stereo from a microphone and from system audio. The fake
// bridge runs in the same process and is included.
#include "capture/capture_supervisor.h"
#include "capture/test_ingest.h"
#include "capture/test_sound_server.h"
#include "common/test_window.h"

#include <ctime>

using namespace zelvik;

int main()
{
    constexpr int seconds = 10;
    zelvik::testing::SoundServer const server({ "module-null-sink sink_name=out rate=48000",
        "module-remap-source master=out.monitor rate=48000", "module-sine sink=out" });
    zelvik::testing::TestIngest const ingest;
    zelvik::testing::TestWindow window;
    CaptureSupervisor capture(window, pulse_audio(server.address()));
    auto const started = capture.start_capture_session(
        Context::background(), { .port = ingest.port(), .channels = { "mic", "system" }, .include_system = true });
    if (!started) {
        fmt::print(stderr, "{}\n", started.error().text());
        return 1;
    }
    auto const before = std::clock();
    std::this_thread::sleep_for(std::chrono::seconds(seconds));
    auto const used = double(std::clock() - before) / CLOCKS_PER_SEC;
    fmt::print("Two channels take {:.2f} % of one core.\n", 100 * used / seconds);
    return used < 0.02 * seconds ? 0 : 1;
}
