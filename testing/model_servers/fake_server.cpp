/*
 * Plays a model server from a script that is stored in place of the model. The constructor reads
 * the script, logs the start and may exit at once; serve() then answers through the caller's
 * handler, which is expected to consult isReady() and record(). Starts and requests are appended
 * to files beside the script's path, so they outlast the process and a restarted server can
 * continue the script. The free functions at the end play a response's steps, with their pauses,
 * hangs and crashes.
 */
#include "testing/model_servers/fake_server.h"

#include "base/log.h"
#include "net/http_server.h"
#include "platform/program.h"

#include <algorithm>
#include <fstream>
#include <unistd.h>

namespace zelvik::testing {
namespace {

using namespace std::chrono_literals;

[[noreturn]] void exitWithError(std::string_view message)
{
    (void)writeAll(STDERR_FILENO, fmt::format("error: {}\n", message));
    exitNow(1);
}

// In a single write, so that a reader never sees half a line.
void appendLine(Path const& path, std::string const& line)
{
    std::ofstream file;
    // Has to precede open(), since libstdc++ ignores the call on an open file. The newline is
    // joined to the line before the output for the same reason: two outputs would be two writes.
    file.rdbuf()->pubsetbuf(nullptr, 0);
    file.open(path, std::ios::app);
    file << line + "\n";
}

ModelScript readScript(Path const& model)
{
    std::ifstream file(model);
    if (!file)
        exitWithError("failed to load model " + model.string());
    // Anything that doesn't start with a brace, even an empty file, counts as a model without a
    // script and gets the defaults.
    if (file.peek() != '{')
        return {};
    auto script = json::decodeFirst<ModelScript>(readFile(model).value_or(""));
    if (!script)
        exitWithError("bad script: " + script.error().text());
    return *std::move(script);
}

std::map<std::string, std::string> llamaEnvironment()
{
    std::map<std::string, std::string> variables;
    for (char** entry = environ; *entry; ++entry) {
        std::string_view const variable = *entry;
        // Splits at the first equals sign, so a value may contain more of them.
        if (auto const equals = variable.find('='); variable.starts_with("LLAMA_") && equals != variable.npos)
            variables.emplace(variable.substr(0, equals), variable.substr(equals + 1));
    }
    return variables;
}

// A test that crashes must not leave a server forever. The delay is longer than any test waits for the bridge to stop
// a server, so this hides no leak.
void exitWhenOrphaned()
{
    // The parent is read before the thread starts. When the parent dies, the system gives the
    // process another one, and the changed id ends the loop.
    std::thread([parent = getppid()] {
        while (getppid() == parent)
            std::this_thread::sleep_for(1s);
        std::this_thread::sleep_for(2min);
        exitNow(1);
    }).detach();
}

bool isMissing(std::string const& file)
{
    return !file.empty() && !std::filesystem::exists(file);
}

} // namespace

// The members are initialised in the order of their declaration, and each needs the one before:
// the arguments give the model, the model gives the script. The count starts at the number of
// lines already in the requests file, so after a restart with two recorded requests the next one
// gets responses[2].
FakeServer::FakeServer(int count, char** arguments, std::string_view modelFlag)
    : arguments_(arguments + 1, arguments + count)
    , model_(flagValue(modelFlag))
    , script_(readScript(model_))
    , requestCount_(std::ranges::count(readFile(requestsFileOf(model_)).value_or(""), '\n'))
{
    ignoreBrokenPipes();
    exitWhenOrphaned();
    (void)writeAll(STDERR_FILENO, script_.errorOutput);
    int const port = std::atoi(flagValue("--port").c_str());
    // Written before the scripted exit below, so failed starts are recorded too.
    appendLine(startsFileOf(model_),
        json::encode(ModelServerStart { getpid(), port, arguments[0], arguments_, llamaEnvironment() }));
    if (script_.exitStatus) {
        std::this_thread::sleep_for(script_.loadMs * 1ms);
        exitNow(*script_.exitStatus);
    }
}

bool FakeServer::hasFlag(std::string_view flag) const
{
    return std::ranges::count(arguments_, flag) > 0;
}

std::string FakeServer::flagValue(std::string_view flag) const
{
    auto const found = std::ranges::find(arguments_, flag);
    // A flag that is absent has distance 0 and one that comes last has distance 1. Both give an
    // empty value instead of reading past the end.
    return arguments_.end() - found >= 2 ? found[1] : "";
}

// Worked out anew at each call, so creating or removing the file changes the answer while the
// server runs.
bool FakeServer::isReady() const
{
    return !script_.neverReady && SteadyClock::now() >= startedAt_ + script_.loadMs * 1ms
        && !isMissing(script_.readyWhenFile);
}

std::optional<ModelResponse> FakeServer::record(ModelRequest const& request)
{
    // The lock spans the file and the count, so the n-th line belongs to the n-th response. With
    // two responses, the third request gets the second again if repeatLast is set, otherwise
    // nothing.
    std::lock_guard lock(mutex_);
    appendLine(requestsFileOf(model_), json::encode(request));
    if (auto const index = requestCount_++; index < script_.responses.size())
        return script_.responses[index];
    if (script_.repeatLast && !script_.responses.empty())
        return script_.responses.back();
    return std::nullopt;
}

void FakeServer::serve(http::Handler handler) const
{
    auto const server = http::Server::listen(std::atoi(flagValue("--port").c_str()), std::move(handler), silentLog());
    if (!server)
        exitWithError(server.error().text());
    (void)(*server)->serve();
    exitNow(1);
}

Result<> beginStep(Context const& context, ModelStep const& step)
{
    if (step.pauseMs > 0)
        TRY(context.sleep(step.pauseMs * 1ms));
    while (isMissing(step.waitForFile))
        TRY(context.sleep(5ms));
    return {};
}

Result<> endStep(Context const& context, ModelStep const& step)
{
    // Only a failing sleep leaves this loop, so a step that hangs never reaches its crash.
    while (step.hang)
        TRY(context.sleep(1h));
    if (step.crash)
        exitNow(1);
    return {};
}

Result<std::string> runSteps(Context const& context, ModelResponse const& response)
{
    std::string content;
    for (auto const& step : response.steps) {
        // The pauses and waits are repeated along with the content: a step "ab" with repeat 3
        // waits three times and adds "ababab".
        for (int i = 0; i < step.repeat; ++i) {
            TRY(beginStep(context, step));
            content += step.content;
            TRY(endStep(context, step));
        }
    }
    return content;
}

} // namespace zelvik::testing
