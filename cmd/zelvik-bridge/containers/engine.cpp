/*
 * Runs the sandbox through the command line of Docker or Podman. Detect() looks for an engine that
 * responds and keeps its kind in engine_. EnsureImage() pulls the image if needed, RunContainer()
 * starts a container and its relays to the host's sockets, Exec() runs commands in it, and Stop()
 * removes it. Short commands get a time limit on top of the caller's context, while pulls and
 * Exec() end only with that context.
 */
#include "containers/engine.h"

#include "base/text.h"
#include "containers/run_arguments.h"

#include <re2/re2.h>

namespace zelvik::containers {

using namespace std::chrono_literals;

namespace {

constexpr Duration queryTimeout = 15s;
constexpr Duration startTimeout = 5min; // the first time, Podman copies the image to change the owners of its files
constexpr Duration stopTimeout = 30s;

// For a shell in the container; the arguments are the ports.
constexpr char waitScript[] = R"(command -v socat >/dev/null || { echo 'the sandbox image has no socat'; exit 1; }
for port; do
    until socat -u /dev/null "TCP:127.0.0.1:$port" 2>/dev/null; do sleep 0.05; done
done)";

// Takes "24.0.7" from "version 24.0.7, build 1", as the comma ends the match. Output without such
// a number is returned whole.
std::string firstVersion(std::string const& output)
{
    static RE2 const version(R"((\d+\.\d+[\w.-]*))");
    std::string found;
    return RE2::PartialMatch(output, version, &found) ? found : output;
}

// The version of the engine's server, if it responds.
Result<std::string> probe(Context const& context, EngineProgram const& program)
{
    // The limit starts anew for each question, so two questions can take 30 s together.
    auto const ask = [&](std::string const& command, std::string const& format) {
        return program.run(context.withTimeout(queryTimeout), { command, "--format", format });
    };
    auto const version = TRY(ask("version", "{{.Server.Version}}"));
    // The client may have answered that.
    if (program.kind() == EngineKind::Podman)
        TRY(ask("info", "{{.Version.Version}}"));
    else if (!ask("info", "{{.ServerVersion}}"))
        return fail("daemon not responding");
    return firstVersion(version);
}

// The first line of what the engine has said. Podman writes its log before that.
std::string causeOf(Error const& error)
{
    auto const output = outputOf(error);
    for (auto const line : text::split(output, '\n')) {
        if (!line.starts_with("time="))
            return std::string(text::firstLine(line));
    }
    // With nothing but log lines, the first of them has to do. If the output is empty, so is the
    // result, and Detect() uses the error's own text.
    return std::string(text::firstLine(output));
}

} // namespace

Info Client::Detect(Context const& context)
{
    Info info;
    // An installed engine that fails explains more than one that isn't there. If Docker is
    // installed but down, its error stays even if Podman fails too; if only Podman is installed,
    // its error replaces Docker's. Podman is tried in both cases.
    bool isExplained = false; // by an engine that is installed
    for (auto const kind : { EngineKind::Docker, EngineKind::Podman }) {
        EngineProgram const program(environment_, kind);
        auto const version = probe(context, program);
        if (version) {
            engine_ = kind;
            return { .Available = true, .Engine = program.name(), .Version = *version };
        }
        if (isExplained)
            break;
        isExplained = environment_.findProgram(program.name()).has_value();
        if (isExplained || info.Error.empty())
            info.Error = text::firstNonBlank({ causeOf(version.error()), text::firstLine(version.error().text()) });
    }
    return info;
}

// Any failure counts as "no", also a timeout, and EnsureImage() then tries to pull.
bool Client::HasImage(Context const& context) const
{
    return program()
        .run(context.withTimeout(queryTimeout), { "image", "inspect", image_, "--format", "{{.Id}}" })
        .has_value();
}

Result<> Client::EnsureImage(Context const& context, LineCallback const& progress) const
{
    if (HasImage(context))
        return {};
    auto const pulled = program().stream(context, { "pull", image_ }, progress);
    if (pulled)
        return {};
    auto const output = outputOf(pulled.error());
    return fail("could not pull the sandbox image {}: {}", image_, output.empty() ? pulled.error().text() : output);
}

Result<std::string> Client::RunContainer(Context const& context, RunOpts const& options) const
{
    auto const engine = program();
    auto const id = TRY(within("could not start the sandbox container",
        engine.run(context.withTimeout(startTimeout), runArgs(engine.kind(), image_, options), options.Env)));
    // The relays run inside the container, so it must be up first. If they fail, the caller gets
    // no id and nothing here stops the container, but Stop() needs only the name.
    TRY(startRelays(context, options));
    return id;
}

// Each relay is a socat in the container that listens on the port and connects to the socket.
Result<> Client::startRelays(Context const& context, RunOpts const& options) const
{
    if (options.Ports.empty())
        return {};
    // The last "sh" becomes $0 of the script. Without it, the first port would take that place and
    // the loop would skip it.
    std::vector<std::string> waitForPorts { "exec", options.Name, "sh", "-c", waitScript, "sh" };
    for (auto const& [port, socket] : options.Ports) {
        // If it fails, so does the next command, with a better message.
        (void)program().run(context.withTimeout(queryTimeout),
            { "exec", "-d", options.Name, "socat", fmt::format("TCP-LISTEN:{},bind=127.0.0.1,fork", port),
                fmt::format("UNIX-CONNECT:{}/{}", socketMount, socket) });
        waitForPorts.push_back(std::to_string(port));
    }
    // The script retries without end, so this limit is what stops it if a relay never listens.
    auto const ready = program().run(context.withTimeout(queryTimeout), std::move(waitForPorts));
    if (ready)
        return {};
    TRY(context.check());
    auto const output = outputOf(ready.error());
    return fail("could not connect the sandbox container to the model gateway: {}",
        output.empty() ? ready.error().text() : output);
}

Result<> Client::Exec(Context const& context, ExecOpts const& options, LineCallback const& onLine) const
{
    std::vector<std::string> arguments { "exec" };
    if (!options.Input.empty())
        arguments.push_back("-i");
    if (!options.Workdir.empty())
        arguments.insert(arguments.end(), { "-w", options.Workdir });
    for (auto const& entry : options.Env)
        arguments.insert(arguments.end(), { "-e", entry });
    // The engine's options must stand before the container's name; what follows it belongs to the
    // command.
    arguments.push_back(options.Container);
    arguments.insert(arguments.end(), options.Argv.begin(), options.Argv.end());

    auto const engine = program();
    auto result = engine.stream(context, std::move(arguments), onLine, options.TailBytes, options.Input);
    // Ending the engine's client doesn't end the command in the container, so the whole container
    // is killed. That needs a fresh context, as the caller's has ended.
    if (!result && context.ended())
        (void)engine.run(Context::background().withTimeout(stopTimeout), { "kill", options.Container });
    return result;
}

void Client::Stop(std::string const& name, Context const& context) const
{
    // Both results are ignored: the forced removal is tried even if the stop fails, which gives
    // the container five seconds to end by itself.
    auto const limited = context.withTimeout(stopTimeout);
    (void)program().run(limited, { "stop", "-t", "5", name });
    (void)program().run(limited, { "rm", "-f", name });
}

Result<std::string> Client::TestRun(Context const& context) const
{
    // The container's shell expands the $(...) parts, so they tell the user inside the image. The
    // && makes the run fail if the image has no git.
    auto const output = program().run(context.withTimeout(60s),
        { "run", "--rm", image_, "sh", "-c", "echo user=$(id -un) uid=$(id -u) && git --version" });
    if (output)
        return *output;
    return fail(Error(outputOf(output.error()), output.error().cause()));
}

} // namespace zelvik::containers
