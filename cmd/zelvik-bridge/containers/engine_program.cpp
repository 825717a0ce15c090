#include "containers/engine_program.h"

#include "base/text.h"
#include "launch/pseudo_console.h"

namespace zelvik::containers {

namespace {

struct ProgramFailure {
    std::string output;
};

Result<> checkExit(Exit exit, std::string_view output)
{
    if (exit.succeeded())
        return {};
    std::string const message(text::trim(output));
    auto const status = fmt::format("exit status {}", exit.status);
    return fail(Error(message.empty() ? status : fmt::format("{}: {}", status, message))
                    .withDetail(ProgramFailure { message }));
}

} // namespace

Result<std::string> EngineProgram::run(
    Context const& context, std::vector<std::string> arguments, std::vector<std::string> const& variables) const
{
    auto command = environment_.command(name(), std::move(arguments));
    command.environment.insert(command.environment.end(), variables.begin(), variables.end());
    auto const output = TRY(zelvik::run(context, command));
    TRY(checkExit(output.exit, output.out + output.err));
    return std::string(text::trim(output.out));
}

Result<> EngineProgram::stream(Context const& context, std::vector<std::string> arguments, LineCallback const& onLine,
    std::size_t tailBytes, std::string input) const
{
    std::string tail;
    auto const addLine = [&](std::string_view raw) {
        auto const line = launch::stripANSI(std::string(raw)); // OpenCode colours its output in any case
        tail.append(line) += '\n';
        if (tail.size() > tailBytes)
            tail.erase(0, tail.size() - tailBytes);
        if (onLine)
            onLine(line);
    };
    auto command = environment_.command(name(), std::move(arguments));
    command.input = std::move(input);
    auto const program = TRY(ChildProcess::start(command,
        { .onOutputLine = addLine,
            .onErrorLine = addLine,
            .onFailure = [](Error const&) { /* a line is too long */ } }));
    if (command.input.empty())
        program->closeInput();
    auto const exit = TRY(program->wait(context));
    return checkExit(exit, tail);
}

std::string outputOf(Error const& error)
{
    auto const* failure = error.detail<ProgramFailure>();
    return failure ? failure->output : "";
}

} // namespace zelvik::containers
