#include "containers/run_arguments.h"

#include "base/text.h"
#include "platform/system.h"

namespace zelvik::containers {

namespace {

// The container's user must be the one who owns the mounted folders.
std::vector<std::string> userArgs(EngineKind engine)
{
    if (engine == EngineKind::Podman)
        return { "--user", "agent", "--userns=keep-id:uid=1000,gid=1000" };
    // Docker can't map users. The image doesn't know this one, but lets everyone write to its home folder.
    auto const [user, group] = currentUser();
    return { "--user", fmt::format("{}:{}", user, group), "-e", "HOME=/home/agent" };
}

// --mount takes a line of comma-separated values.
std::string csvField(std::string const& field)
{
    if (field.find_first_of(",\"\r\n") == std::string::npos && !field.starts_with(' '))
        return field;
    return fmt::format("\"{}\"", text::replaceAll(field, "\"", "\"\""));
}

} // namespace

std::string mountSpec(Mount const& mount)
{
    auto spec = fmt::format(
        "type=bind,{},{}", csvField("source=" + mount.Host.native()), csvField("target=" + mount.Container));
    if (mount.ReadOnly)
        spec += ",readonly";
    return spec;
}

std::vector<std::string> runArgs(EngineKind engine, std::string const& image, RunOpts const& options)
{
    // Builds and tests run programs in /tmp, which Docker forbids without "exec".
    std::vector<std::string> arguments { "run", "-d", "--init", "--name", options.Name, "--cap-drop=ALL",
        "--security-opt=no-new-privileges", "--pids-limit=512", "--memory=4g", "--cpus=2",
        "--tmpfs=/tmp:rw,exec,nosuid,nodev,size=512m" };
    auto const add
        = [&](std::vector<std::string> const& more) { arguments.insert(arguments.end(), more.begin(), more.end()); };
    add(userArgs(engine));
    for (auto const& mount : options.Mounts)
        add({ "--mount", mountSpec(mount) });
    if (!options.SocketFolder.empty())
        add({ "--mount", mountSpec({ options.SocketFolder, std::string(socketMount), true }) });
    if (!options.Workdir.empty())
        add({ "-w", options.Workdir });
    // Only the names: every user of the computer can read a command line. The engine's program has the values.
    for (auto const& entry : options.Env)
        add({ "-e", entry.substr(0, entry.find('=')) });
    add({ fmt::format("--add-host={}:127.0.0.1", hostGatewayName), image, "sleep", "infinity" });
    return arguments;
}

} // namespace zelvik::containers
