// A turn on the real Codex, with a scripted model.

#include "base/queue.h"
#include "benchmarks.h"
#include "figures.h"
#include "net/http_client.h"
#include "programs.h"
#include "runtime/ledger_records.h"
#include "services/airuntime/adapters/codex/protocol.h"
#include "services/airuntime/adapters/codex/turn_parameters.h"
#include "testing/cloud.h"
#include "testing/model_api/scripted_model.h"
#include "testing/real_tools/isolation.h"
#include "testing/real_tools/tool_home.h"
#include "testing/temporary_home.h"

#include <sstream>

namespace zelvik::bench {

using namespace std::chrono_literals;
namespace codex = airuntime::codex;

namespace {

constexpr char input[] = "Why is the kettle slow?";

// A home folder with its own Codex.
struct CodexHome {
    // The environment below is built from both folders and the model's address. Members are
    // initialized in the order of their declaration, so these must stay above it.
    testing::TemporaryHome const home, temporary;
    testing::ScriptedModel model;
    std::vector<std::string> const environment = testing::prepareToolHome(home.path(), temporary.path(), model.url());

    Command command(std::string program, std::vector<std::string> arguments) const
    {
        // The program sees only the prepared environment, and nothing of the one that the
        // benchmark was started with.
        return { .program = std::move(program),
            .arguments = std::move(arguments),
            .environment = environment,
            .folder = home.path(),
            .inheritEnvironment = false,
            .killDescendants = true };
    }
};

// A reply or a notification of the app-server.
struct Message {
    // Stays 0 for a notification, which has no id. Requests count from 1, so a notification is
    // never taken for a reply.
    std::int64_t id = 0;
    std::string method;
    json::Raw result;
    static constexpr auto fields = json::fields(json::field("id", &Message::id),
        json::field("method", &Message::method), json::field("result", &Message::result));
};

// `codex app-server` without Zelvik.
class AppServer {
public:
    Result<> start()
    {
        // The callbacks pass each line of output to waitFor() through the queue. Closing it at the
        // exit tells the reader that no more lines will come.
        process_ = TRY(ChildProcess::start(home_.command("codex", { "app-server" }),
            { .onOutputLine = [this](std::string_view line) { (void)lines_.tryPush(std::string(line)); },
                .onExit = [this](Exit) { lines_.close(); } }));
        json::Object const client { { "name", "bench" }, { "title", "Bench" }, { "version", "1" } };
        TRY(call("initialize",
            { { "clientInfo", client }, { "capabilities", json::Object { { "experimentalApi", true } } } }));
        // A notification without an id, which gets no reply, so there is nothing to wait for. The
        // protocol wants it after the reply to "initialize".
        return process_->write("{\"method\":\"initialized\",\"params\":{}}\n");
    }

    // A turn in a new thread, with the parameters that the daemon gives it.
    Result<double> timeTurn()
    {
        airuntimeprotocol::ExecutionRequest const request { .PermissionPosture = "auto", .Input = input };
        codex::ThreadResponse started;
        Result<> done;
        // Covers starting the thread, starting the turn and waiting for its end. The thread's id
        // comes out through a parameter because the call that unsubscribes needs it after the
        // clock has stopped.
        auto const time = timed([&] { done = runTurn(request, started); });
        TRY(done);
        TRY(call("thread/unsubscribe", { { "threadId", started.thread.id } }));
        return time;
    }

private:
    Result<> runTurn(airuntimeprotocol::ExecutionRequest const& request, codex::ThreadResponse& started)
    {
        auto const reply = TRY(call("thread/start", codex::threadParams(request, home_.home.path().native(), {})));
        started = TRY(json::decode<codex::ThreadResponse>(reply));
        auto params = TRY(codex::turnParams(Context::background(), request, started.thread.id, {}));
        TRY(call("turn/start", std::move(params)));
        // The reply to "turn/start" only says that the turn has begun. Its end comes as a
        // notification.
        TRY(waitFor([](Message const& message) { return message.method == "turn/completed"; }));
        return {};
    }

    // Returns the unparsed JSON of the result. A reply without a result, as an error has, becomes
    // a failure. Calls must follow one another, since waitFor() drops the messages that it passes
    // over.
    Result<std::string> call(std::string_view method, json::Object params)
    {
        json::Object const request { { "id", ++lastId_ }, { "method", method }, { "params", std::move(params) } };
        TRY(process_->write(json::encode(json::Value(request)) + "\n"));
        auto reply = TRY(waitFor([&](Message const& message) { return message.id == lastId_; }));
        return reply.result.text.empty() ? fail("{} failed", method)
                                         : Result<std::string>(std::move(reply.result.text));
    }

    Result<Message> waitFor(std::function<bool(Message const&)> const& isWanted)
    {
        // Created once, before the loop, so the 30 seconds are for the whole wait and other
        // messages don't extend it.
        auto const context = Context::background().withTimeout(30s);
        for (;;) {
            auto const line = TRY(lines_.pop(context));
            auto message = TRY(json::decode<Message>(line));
            if (isWanted(message))
                return message;
        }
    }

    CodexHome home_;
    Queue<std::string> lines_ { 10'000 };
    int lastId_ = 0;
    // Declared last, so that the process is destroyed before the queue that its callbacks use.
    std::unique_ptr<ChildProcess> process_;
};

// The counterpart of AppServer: the same input, but sent through the daemon, which has a Codex
// home of its own. start() signs in to the fake cloud before any session is requested.
class DaemonWithCodex {
public:
    Result<> start()
    {
        server_ = TRY(LocalServer::start(home_.command(ZELVIK_BRIDGE, { "--mode", "daemon", "--port", "0" })));
        TRY(post("/auth",
            { { "api_base", cloud_.base() }, { "access_token", cloud_.token }, { "tenant_id", 1 }, { "user_id", 1 } }));
        return {};
    }

    // The first turn of a new session.
    Result<double> timeTurn()
    {
        // Each turn has a new id, "turn-1", "turn-2" and so on, so that no request looks like a
        // repetition of an earlier one.
        auto const id = fmt::format("turn-{}", ++lastId_);
        auto const admitted = TRY(post("/ai-runtime/session/",
            { { "ClientRequestID", id }, { "Feature", "chat" }, { "Surface", "bench" },
                { "ProviderInstanceID", "codex-desktop" }, { "PermissionPosture", "auto" } }));
        auto const session = TRY(json::decode<runtime::localAIRuntimeAdmission>(admitted));
        Result<std::string> events;
        // The session already exists here, so only the turn is timed. post() returns once the
        // whole response has arrived, which makes the end of the events the end of the
        // measurement.
        auto const time = timed([&] {
            events = post(fmt::format("/ai-runtime/session/{}/turn", session.ID),
                { { "SegmentID", session.SegmentID }, { "RequestID", id }, { "Profile", "chat" },
                    { "Operation", "respond" }, { "Input", input } });
        });
        // HTTP 200 doesn't tell how the turn went, so look for its completion among the events.
        if (TRY(events).find(R"("status":"completed")") == std::string::npos)
            return fail("the turn failed: {}", *events);
        return time;
    }

private:
    Result<std::string> post(std::string const& path, json::Object body)
    {
        http::ClientRequest request {
            .method = "POST", .url = server_->url(path), .body = json::encode(json::Value(std::move(body)))
        };
        request.headers.set("Origin", "zelvik-app://localhost");
        auto response = TRY(http::send(Context::background().withTimeout(30s), request));
        if (response.status != 200)
            return fail("{}: HTTP {} {}", path, response.status, response.body);
        return std::move(response.body);
    }

    CodexHome home_;
    testing::Cloud cloud_;
    int lastId_ = 0;
    // Declared last, so that the daemon stops before its home, the scripted model and the cloud
    // disappear.
    std::unique_ptr<LocalServer> server_;
};

// Prints the median times through the daemon and without it.
Result<> measureIsolated(Arguments const&)
{
    // Comes before the two homes are created and their programs start. measureCodex() runs this
    // function as a subcommand, in a separate process.
    testing::isolateRealTools();
    DaemonWithCodex daemon;
    AppServer appServer;
    TRY(daemon.start());
    TRY(appServer.start());
    std::vector<double> ours, direct;
    // The two sides take turns, so that a change of load affects both. Of 11 times, the median is
    // the sixth smallest.
    for (int round = 0; round < 11; ++round) {
        ours.push_back(TRY(daemon.timeTurn()));
        direct.push_back(TRY(appServer.timeTurn()));
    }
    // measureCodex() reads these two numbers from the output in this order, so nothing else may be
    // printed before them.
    fmt::print("{} {}\n", median(ours), median(direct));
    return {};
}

Result<> measureCodex()
{
    constexpr auto name = "Turn on the real Codex";
    if (!testing::areRealToolsInstalled()) {
        // Without the tools there is no verdict: the row has neither passed nor failed, and the
        // benchmark itself succeeds.
        print({ name, "not measured", "", "run scripts/real-tools", "", std::nullopt });
        return {};
    }
    double ours = 0, direct = 0;
    std::istringstream figures(TRY(outputOf(subcommand({ "isolated-codex" }))));
    figures >> ours >> direct;
    // The fixed 10 ms keep the limit fair for short turns: 20 ms directly allow 34 ms, and 100 ms
    // allow 130 ms.
    auto const limit = 1.2 * direct + 10;
    print({ name, formatTime(ours), formatTime(direct), "codex app-server", "1.2 x + 10 ms = " + formatTime(limit),
        ours <= limit });
    return {};
}

Benchmark const benchmark("codex", measureCodex);
Subcommand const isolated("isolated-codex", measureIsolated);

} // namespace

} // namespace zelvik::bench
