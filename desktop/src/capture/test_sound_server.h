// A sound server of a test's own, with devices that are made of software.
#pragma once

#include "capture/pulse_connection.h"
#include "platform/child_process.h"
#include "testing/temporary_home.h"

#include <gtest/gtest.h>

namespace zelvik::testing {

class SoundServer {
public:
    // Modules as PulseAudio's configuration names them. Returns once the server answers.
    explicit SoundServer(std::vector<std::string> const& modules)
    {
        Command command { .program = "pulseaudio",
            .arguments = { "-n", "--daemonize=no", "--exit-idle-time=-1", "--use-pid-file=no", "--log-level=error" } };
        for (auto const variable : { "HOME", "XDG_CONFIG_HOME", "XDG_RUNTIME_DIR", "PULSE_RUNTIME_PATH" })
            command.environment.push_back(fmt::format("{}={}", variable, home_.path().native()));
        auto const load = [&](std::string const& module) {
            command.arguments.insert(command.arguments.end(), { "-L", module });
        };
        for (auto const& module : modules)
            load(module);
        load("module-suspend-on-idle timeout=0"); // an idle device would work two seconds ahead
        load("module-native-protocol-unix auth-anonymous=1 socket=" + socket_.native());

        auto started = ChildProcess::start(command, {});
        EXPECT_TRUE(started) << started.error().text();
        process_ = std::move(started).value_or(nullptr);
        auto const limit = Context::background().withTimeout(std::chrono::seconds(20));
        while (!PulseConnection(address()).sources() && limit.sleep(std::chrono::milliseconds(1))) { }
        EXPECT_TRUE(limit.check()) << "the sound server doesn't start";
    }

    std::string address() const { return "unix:" + socket_.native(); }
    void kill() { process_ = nullptr; }

    // Plays 16-bit samples, 48,000 a second, on the default output, and returns when they were heard.
    void play(std::vector<std::int16_t> const& samples) const
    {
        tell({ .program = "pacat",
            .arguments = { "--raw", "--format=s16ne", "--rate=48000", "--channels=1", "--latency-msec=1000" },
            .input = { reinterpret_cast<char const*>(samples.data()), samples.size() * sizeof samples[0] } });
    }

    // Takes the devices away that a module has made.
    void unplug(std::string const& module) const
    {
        tell({ .program = "pactl", .arguments = { "unload-module", module } });
    }

private:
    void tell(Command command) const
    {
        command.environment = { "HOME=" + home_.path().native(), "PULSE_SERVER=" + address() };
        auto const told = run(Context::background().withTimeout(std::chrono::seconds(20)), command);
        EXPECT_TRUE(told && told->exit.succeeded()) << (told ? told->err : told.error().text());
    }

    TemporaryHome const home_;
    Path const socket_ = home_ / "socket";
    std::unique_ptr<ChildProcess> process_;
};

} // namespace zelvik::testing
