// The programs that are measured.
#pragma once

#include "base/queue.h"
#include "platform/child_process.h"
#include "platform/linux/descriptor.h"
#include "platform/program.h"

namespace zelvik::bench {

// The bridge, with its files in the given home.
Command bridge(Path const& home, std::vector<std::string> arguments);
Command node(std::string const& script, std::vector<std::string> arguments = {}); // a file among the peers
// The official TypeScript SDK's own example of a server on standard streams.
inline constexpr auto exampleServer
    = "node_modules/@modelcontextprotocol/sdk/dist/esm/examples/server/mcpServerOutputSchema.js";
Command ourselves(std::vector<std::string> arguments);

// What the system says about a process, or "self": "VmRSS" is its memory now, "VmHWM" the most it had. In kilobytes.
double memoryOf(std::string_view process, std::string_view figure);

// Its output, when it ends with success.
Result<std::string> outputOf(Command const&);

// A server on this computer that tells its address in one of its first lines.
class LocalServer {
public:
    static Result<std::unique_ptr<LocalServer>> start(Command const&);

    std::string url(std::string_view path) const { return fmt::format("http://127.0.0.1:{}{}", port_, path); }
    int port() const { return port_; }
    double memory() const { return memoryOf(std::to_string(process_->id()), "VmRSS"); }

private:
    LocalServer() = default;
    Queue<int> ports_ { 1 };
    int port_ = 0;
    std::unique_ptr<ChildProcess> process_;
};

// The client of an MCP server on standard streams. It asks and waits on the calling thread, so that nothing is measured
// but the server and two pipes.
class Assistant {
public:
    static Result<std::unique_ptr<Assistant>> start(Command const&);
    ~Assistant();

    // The reply to a method; one that is an error is ours, too.
    Result<std::string> ask(std::string_view method, std::string_view parameters = "{}");
    Result<std::string> initialize();

private:
    Assistant(int process, Descriptor input, Descriptor output);
    int const process_;
    Descriptor input_;
    Descriptor output_;
    int lastId_ = 0;
};

} // namespace zelvik::bench
