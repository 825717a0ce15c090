// A real container engine for tests.
#pragma once

#include "platform/child_process.h"
#include "testing/temporary_home.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace zelvik::testing {

// Podman with the image of the sandbox. It keeps everything in a folder of its own.
class ContainerEngine {
public:
    ContainerEngine()
    {
        // The containers have no network but their own loopback interface.
        replaceFile(home_ / "containers.conf", "[containers]\nnetns = \"none\"\n", Access::Private).value();
        makeFolder(home_ / "run", Access::Private).value();
        if (auto const info = execute("podman", { "info" }); !info.exit.succeeded()) {
            problem_ = "Podman doesn't work here: " + info.err;
            return;
        }
        auto const imported = execute(ZELVIK_SOURCE "/cmd/zelvik-bridge/real_tools/sandbox_image", { image });
        EXPECT_TRUE(imported.exit.succeeded()) << imported.err;
        auto const container = execute("podman",
            { "run", "--rm", "--init", "--userns=keep-id:uid=1000,gid=1000", "--pids-limit=512", "--memory=4g",
                "--cpus=2", image, "id" });
        if (!container.exit.succeeded())
            problem_ = "No container can start here: " + container.err;
    }
    ContainerEngine(ContainerEngine const&) = delete;
    ~ContainerEngine()
    {
        // Some files belong to the further user ids that only Podman can use.
        execute("podman", { "system", "reset", "--force" });
    }

    std::string const& problem() const { return problem_; } // why no container can run; empty if one can

    // What a program needs to use this engine.
    std::vector<std::string> environment() const
    {
        return { "XDG_DATA_HOME=" + (home_ / "data").native(), "XDG_RUNTIME_DIR=" + (home_ / "run").native(),
            "CONTAINERS_CONF=" + (home_ / "containers.conf").native(), "STORAGE_DRIVER=overlay" };
    }

    // Runs a program of this computer.
    Output execute(std::string program, std::vector<std::string> arguments, Path const& folder = {}) const
    {
        auto variables = environment();
        variables.insert(variables.end(), { "HOME=" + home_.path().native(), "PATH=/usr/bin:/bin" });
        auto output = run(Context::background().withTimeout(std::chrono::minutes(10)),
            { .program = std::move(program),
                .arguments = std::move(arguments),
                .environment = std::move(variables),
                .folder = folder,
                .inheritEnvironment = false });
        return output ? *std::move(output) : Output { .exit = { .status = -1 }, .err = output.error().text() };
    }

private:
    static constexpr char image[] = "zelvik-sandbox:1.0.0";
    TemporaryHome const home_;
    std::string problem_;
};

} // namespace zelvik::testing
