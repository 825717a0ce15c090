// The programs that are measured.
#pragma once

#include "base/queue.h"
#include "platform/child_process.h"
#include "platform/linux/descriptor.h"
#include "platform/program.h"

namespace zelvik::bench {

// The bridge, with its files in the given home.
Command bridge(Path const& home, std::vector<std::string> arguments);
Command node(std::string const& script, std::vector<std::string> arguments = {}); // a script in peers/
// The stdio server example of the official TypeScript SDK for MCP.
inline constexpr auto exampleServer
    = "node_modules/@modelcontextprotocol/sdk/dist/esm/examples/server/mcpServerOutputSchema.js";
Command subcommand(std::vector<std::string> arguments); // runs a registered Subcommand of this program

// A memory figure of a process id or "self", in kilobytes: "VmRSS" is the current use, "VmHWM" the peak.
double memoryOf(std::string_view process, std::string_view figure);

// Runs the command and returns its standard output. Fails if the command does.
Result<std::string> outputOf(Command const&);

// A server process that prints its loopback address when it is ready.
class LocalServer {
public:
    static Result<std::unique_ptr<LocalServer>> start(Command const&);

    std::string url(std::string_view path) const { return fmt::format("http://127.0.0.1:{}{}", port_, path); }
    int port() const { return port_; }
    double memory() const { return memoryOf(std::to_string(process_->id()), "VmRSS"); }
    double peakMemory() const { return memoryOf(std::to_string(process_->id()), "VmHWM"); }

private:
    LocalServer() = default;
    Queue<int> ports_ { 1 };
    int port_ = 0;
    std::unique_ptr<ChildProcess> process_;
};

// A client for an MCP server on standard streams. It sends and receives on the calling thread, so that only the server
// and two pipes are measured.
class McpClient {
public:
    static Result<std::unique_ptr<McpClient>> start(Command const&);
    ~McpClient();

    // Returns the response. Fails if the response reports an error.
    Result<std::string> request(std::string_view method, std::string_view parameters = "{}");
    Result<std::string> initialize();

private:
    McpClient(int process, Descriptor input, Descriptor output);
    int const process_;
    Descriptor input_;
    Descriptor output_;
    int lastId_ = 0;
};

} // namespace zelvik::bench
