// A fake `opencode serve`. The prompt says what its agent does, line by line:
//
//     $ echo hello >file     asks for permission, then runs the command in the server's folder
//     anything else          is the answer
//
// What a test wants to know about the server's start is in its environment and folder: "$ env", "$ pwd".

#include "base/text.h"
#include "platform/child_process.h"
#include "platform/system.h"
#include "testing/fake_opencode.h"

#include <algorithm>

using namespace zelvik;

namespace {

void carryOut(testing::FakeOpencode::Turn& turn)
{
    auto const prompt = std::string(turn.prompt.find("parts")->array()->front().textAt("text"));
    for (auto const line : text::split(prompt, '\n')) {
        if (!line.starts_with("$ ")) {
            turn.say(std::string(line));
            continue;
        }
        std::string const command(line.substr(2));
        if (turn.runCommand(command) != "reject")
            (void)run(turn.context, { .program = "sh", .arguments = { "-c", command }, .killDescendants = true });
    }
}

} // namespace

int main(int count, char** arguments)
{
    auto const* const port = std::find(arguments, arguments + count, std::string_view("--port"));
    if (arguments + count - port < 2) {
        fmt::print(stderr, "Usage: fake-opencode … --port <port>\n");
        return 2;
    }
    testing::FakeOpencode server(std::atoi(port[1]), environment("OPENCODE_SERVER_PASSWORD"));
    server.setScript(carryOut);
    fmt::print(stderr, "level=INFO message=listening\nlevel=ERROR message=\"no catalogue\"\n");
    (void)Context::background().sleep(std::chrono::hours(1));
}
