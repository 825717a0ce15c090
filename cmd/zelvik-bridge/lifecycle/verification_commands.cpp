#include "lifecycle/verification_commands.h"

#include "base/text.h"
#include "runs/shell_command.h"

#include <algorithm>

namespace zelvik::lifecycle {

namespace {

struct PackageFile {
    std::map<std::string, std::string> scripts;

    static constexpr auto fields = json::fields(json::field("scripts", &PackageFile::scripts));
};

detectedCommands packageCommands(Path const& folder)
{
    auto const package = json::decode<PackageFile>(readFile(folder / "package.json").value_or(""));
    if (!package)
        return {};
    auto const manager = runs::detectNodePM(folder);
    auto const command = [&](std::string const& script) -> std::string {
        if (package->scripts.contains(script))
            // npm needs "run" for every script but a few, of which "test" is one.
            return fmt::format("{} {}{}", manager, manager == "npm" && script != "test" ? "run " : "", script);
        return {};
    };
    auto const either = [&](std::string const& script) {
        auto found = command(script);
        return found.empty() ? command(script + ":go") : found;
    };
    return { either("test"), either("build") };
}

detectedCommands makeCommands(Path const& folder)
{
    auto const makefile = readFile(folder / "Makefile").value_or("");
    auto const lines = text::split(makefile, '\n');
    auto const command = [&](std::string const& target) {
        bool const exists
            = std::ranges::any_of(lines, [&](std::string_view line) { return line.starts_with(target + ":"); });
        return exists ? "make " + target : "";
    };
    return { command("test"), command("build") };
}

} // namespace

detectedCommands detectBuildTestCommands(Path const& folder)
{
    auto const found
        = [](detectedCommands const& commands) { return !commands.TestCmd.empty() || !commands.BuildCmd.empty(); };
    if (auto commands = packageCommands(folder); found(commands))
        return commands;
    if (isFile(folder / "go.mod"))
        return { "go test -p 1 ./...", "go build -p 2 ./..." };
    if (isFile(folder / "Cargo.toml"))
        return { "cargo test", "cargo build" };
    if (auto commands = makeCommands(folder); found(commands))
        return commands;
    if (isFile(folder / "pyproject.toml") || isFile(folder / "setup.py"))
        return { "pytest", "" };
    return {};
}

void pinVerificationCommands(
    runs::codeAgentRun& run, runs::codeAgentBuildRequest& request, detectedCommands const& detected)
{
    auto const pin = [](std::string& command, std::string const& otherwise) {
        command = text::firstNonBlank({ command, otherwise });
    };
    pin(request.BuildCmd, detected.BuildCmd);
    pin(request.TestCmd, detected.TestCmd);
    run.change([&](runs::RunRecord& record) {
        record.BuildCmd = request.BuildCmd;
        record.TestCmd = request.TestCmd;
    });
}

} // namespace zelvik::lifecycle
