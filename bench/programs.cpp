/*
 * Builds the commands for the measured programs, runs them to their end or as servers, and reads
 * memory figures from /proc. A LocalServer learns its port from what the child prints: callbacks
 * put it into a queue on which start() waits. An McpClient has two pipes to its child instead and
 * exchanges one line of JSON at a time, so a request must be answered before the next is sent.
 */
#include "programs.h"

#include "platform/linux/spawn.h"
#include "platform/linux/system_error.h"
#include "platform/system.h"

#include <charconv>
#include <fcntl.h>
#include <sys/wait.h>

namespace zelvik::bench {

using namespace std::chrono_literals;

namespace {

constexpr auto timeout = 60s;

// The port in "… http://127.0.0.1:1234".
std::optional<int> parsePort(std::string_view line)
{
    constexpr std::string_view address = "http://127.0.0.1:";
    auto const at = line.find(address);
    if (at == std::string_view::npos)
        return std::nullopt;
    int port = 0;
    std::from_chars(line.data() + at + address.size(), line.data() + line.size(), port);
    return port;
}

struct Pipe {
    Descriptor reading;
    Descriptor writing;
};

Result<Pipe> openPipe()
{
    // Close-on-exec keeps these ends out of other child processes. If one inherited the writing
    // end, closing it here wouldn't end the server's input.
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        return fail(systemError(errno));
    return Pipe { Descriptor(ends[0]), Descriptor(ends[1]) };
}

} // namespace

Command bridge(Path const& home, std::vector<std::string> arguments)
{
    // Nothing is inherited, so the caller's own settings can't influence the measurement.
    return { .program = ZELVIK_BRIDGE,
        .arguments = std::move(arguments),
        .environment = { "HOME=" + home.string(), "PATH=" + (home / "bin").string() },
        .inheritEnvironment = false };
}

Command node(std::string const& script, std::vector<std::string> arguments)
{
    // Node takes the first argument as the script and passes on those after it.
    arguments.insert(arguments.begin(), fmt::format("{}/{}", ZELVIK_PEERS, script));
    return { .program = "node", .arguments = std::move(arguments) };
}

Command subcommand(std::vector<std::string> arguments)
{
    return { .program = executablePath().value(), .arguments = std::move(arguments) };
}

double memoryOf(std::string_view process, std::string_view figure)
{
    // If the process is gone, the text is empty and the result is 0.
    auto const status = readFile(fmt::format("/proc/{}/status", process)).value_or("");
    auto const at = status.find(figure);
    // In "VmRSS:   20480 kB" this skips the name and the colon. atof then skips the blanks and
    // stops before the unit, which gives 20480.
    return at == std::string::npos ? 0 : std::atof(status.c_str() + at + figure.size() + 1);
}

Result<std::string> outputOf(Command const& command)
{
    auto ended = TRY(run(Context::background().withTimeout(timeout), command));
    if (!ended.exit.succeeded())
        return fail("{} exited with status {}: {}{}", command.program, ended.exit.status, ended.out, ended.err);
    return std::move(ended.out);
}

Result<std::unique_ptr<LocalServer>> LocalServer::start(Command const& command)
{
    // On the heap, because the callbacks below keep a pointer to its queue after start() has
    // returned it.
    std::unique_ptr<LocalServer> server(new LocalServer);
    // Sees each line of both output streams. Only one port is awaited, so it is no error if a
    // later one finds no room.
    auto const findPort = [ports = &server->ports_](std::string_view line) {
        if (auto const port = parsePort(line))
            (void)ports->tryPush(*port);
    };
    // Ends the wait below early if the process exits without printing an address.
    auto const onExit = [ports = &server->ports_](Exit) { ports->close(); };
    server->process_
        = TRY(ChildProcess::start(command, { .onOutputLine = findPort, .onErrorLine = findPort, .onExit = onExit }));
    auto const port = server->ports_.pop(Context::background().withTimeout(timeout));
    if (!port)
        return fail("{} did not start listening", command.program);
    server->port_ = *port;
    return server;
}

Result<std::unique_ptr<McpClient>> McpClient::start(Command const& command)
{
    auto input = TRY(openPipe());
    auto output = TRY(openPipe());
    Descriptor const devNull(open("/dev/null", O_WRONLY | O_CLOEXEC));
    int const process = TRY(spawn(command, { input.reading.number(), output.writing.number(), devNull.number() }));
    // Only this side's ends move into the client. The child's ends must not stay open here, or
    // reading would not report the end when the server exits.
    return std::unique_ptr<McpClient>(new McpClient(process, std::move(input.writing), std::move(output.reading)));
}

McpClient::McpClient(int process, Descriptor input, Descriptor output)
    : process_(process)
    , input_(std::move(input))
    , output_(std::move(output))
{
}

McpClient::~McpClient()
{
    // Must come before waitpid: the server exits when its input ends, and the member's own
    // destructor would run only after the wait.
    input_.close();
    waitpid(process_, nullptr, 0);
}

Result<std::string> McpClient::request(std::string_view method, std::string_view parameters)
{
    // The parameters are inserted as they are, so they must be JSON without line breaks, as a line
    // break ends the message. The first id is 1.
    TRY(writeAll(input_.number(),
        fmt::format(R"({{"jsonrpc":"2.0","id":{},"method":"{}","params":{}}})"
                    "\n",
            ++lastId_, method, parameters)));
    std::string reply;
    while (!reply.ends_with('\n')) {
        char piece[64 << 10];
        auto const count = read(output_.number(), piece, sizeof piece);
        if (count <= 0)
            return fail("the server has exited");
        reply.append(piece, static_cast<std::size_t>(count));
    }
    // A tool that fails still answers with a result, but marks it with isError, so both have to be
    // checked.
    if (reply.find(R"("result":{)") == std::string::npos || reply.find(R"("isError":true)") != std::string::npos)
        return fail("{} failed: {}", method, reply);
    return reply;
}

// The protocol requires this request before any other.
Result<std::string> McpClient::initialize()
{
    return request("initialize",
        R"({"protocolVersion":"2024-11-05","capabilities":{},"clientInfo":{"name":"bench","version":"1"}})");
}

} // namespace zelvik::bench
