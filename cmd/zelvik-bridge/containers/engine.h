// Finds the container engine of this computer, Docker or Podman, and runs hardened containers in it.
#pragma once

#include "base/json.h"
#include "containers/engine_program.h"

#include <atomic>

namespace zelvik::containers {

// scripts/sandbox-image builds it.
inline constexpr std::string_view builtInImage = "zelvik-sandbox:1.0.0";

// In a container, this name leads to RunOpts::Ports.
inline constexpr std::string_view hostGatewayName = "host.zelvik.internal";

struct Info {
    bool Available = false;
    std::string Engine = "docker"; // or "podman"; "docker" if none is available
    std::string Version;           // the server's
    std::string Error;             // one line, why no engine is available

    static constexpr auto fields
        = json::fields(json::field("available", &Info::Available), json::field("engine", &Info::Engine),
            json::field("version", &Info::Version), json::optional("error", &Info::Error));
};

struct Mount {
    Path Host;
    std::string Container;
    bool ReadOnly = false;
};

// A TCP port on the container's own loopback interface that is relayed to a Unix socket of this computer. It is the
// only way from a container to a server on this computer's loopback interface.
struct HostPort {
    int Port = 0;
    std::string Socket; // the name of the socket's file in RunOpts::SocketFolder
};

struct RunOpts {
    std::string Name;
    std::string Workdir;
    std::vector<Mount> Mounts;
    std::vector<std::string> Env; // "NAME=value"
    Path SocketFolder;            // 0700; the container sees all of it, read-only
    std::vector<HostPort> Ports;
};

struct ExecOpts {
    std::string Container;
    std::string Workdir;
    std::vector<std::string> Env; // "NAME=value"
    std::vector<std::string> Argv;
    std::string Input = {};       // for the program's standard input
    std::size_t TailBytes = 2000; // the end of the output that an error repeats
};

// Thread-safe. An engine that hangs makes an operation fail after a while.
class Client {
public:
    explicit Client(launch::Environment const& environment, std::string image = std::string(builtInImage))
        : environment_(environment)
        , image_(std::move(image))
    {
    }

    std::string const& Image() const { return image_; }

    // Looks for a running engine, Docker first. The other operations use the one that was found last.
    Info Detect(Context const&);

    bool HasImage(Context const&) const;
    Result<> EnsureImage(Context const&, LineCallback const& progress) const; // pulls it if it is missing

    // Starts a container that does nothing until Exec() runs programs in it, as a user who may write to the mounted
    // folders. After a failure, call Stop(): a part of the container may exist. Returns the container's id.
    Result<std::string> RunContainer(Context const&, RunOpts const&) const;

    // Runs a program in a container. When the context ends first, the whole container is killed, because the engine
    // would leave the program running in it.
    Result<> Exec(Context const&, ExecOpts const&, LineCallback const& onLine) const;

    // Stops and removes the container, if it exists. Takes at most 30 s.
    void Stop(std::string const& name, Context const& = Context::background()) const;

    // Runs the image once, to see that it works. Returns its user and the version of its git; a failure's text is what
    // was printed.
    Result<std::string> TestRun(Context const&) const;

private:
    EngineProgram program() const { return { environment_, engine_ }; }
    Result<> startRelays(Context const&, RunOpts const&) const;

    launch::Environment const& environment_;
    std::string const image_;
    std::atomic<EngineKind> engine_ = EngineKind::Docker;
};

} // namespace zelvik::containers
