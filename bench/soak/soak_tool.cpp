// The coding tool of the runs. It changes the project, and asks the user for permission through a stdio bridge, as the
// real tools do.

#include "benchmarks.h"
#include "platform/system.h"
#include "programs.h"

namespace zelvik::bench {

namespace {

Result<> changeProject(Arguments const&)
{
    auto const run = environment("ZELVIK_RUN_ID");
    TRY(replaceFile(run + ".txt", "begun\n", Access::Ordinary));
    auto const bridge = TRY(McpClient::start({ .program = ZELVIK_BRIDGE }));
    TRY(bridge->initialize());
    auto const answer = TRY(bridge->request("tools/call",
        R"({"name":"request_permission","arguments":{"tool_name":"Bash","tool_input":{"command":"descale --all"}}})"));
    if (answer.find("allow") == answer.npos)
        return fail("not allowed: {}", answer);
    return replaceFile(run + ".txt", "descaled\n", Access::Ordinary);
}

Subcommand const tool("soak-tool", changeProject);

} // namespace

} // namespace zelvik::bench
