/*
 * Times how fast the daemon answers permission requests over plain sockets, with GET /health as
 * the yardstick for a round trip. One run serves both parts: first a request that is allowed
 * without asking anyone, then 250 requests that wait until another connection posts a decision.
 * The ids for those decisions come from the run's event stream, while the verdict arrives on the
 * connection that asked. The run's tool only sleeps, so that the run is still there during the
 * measurements.
 */
#include "base/text.h"
#include "benchmarks.h"
#include "code_agent_daemon.h"
#include "figures.h"
#include "platform/socket.h"

#include <charconv>
#include <ranges>

namespace zelvik::bench {

using namespace std::chrono_literals;

namespace {

// A plain connection, because the HTTP client would take most of a round trip.
class Connection {
public:
    static Result<Connection> open(CodeAgentDaemon const& daemon)
    {
        return Connection(TRY(Socket::connect(Context::background(), "127.0.0.1", daemon.port())));
    }

    // Doesn't wait for the response, so that many connections can have a request pending at once.
    // expect() collects the response later.
    Result<> send(std::string_view request) { return socket_.write({ request }); }

    // Reads the next response. Fails unless it contains the text.
    Result<> expect(std::string_view text)
    {
        // Created once before the loop, so the 60 seconds are for the whole response and not for
        // each read.
        auto const context = Context::background().withTimeout(60s);
        std::string response;
        // As long as the head is incomplete, lengthOf() returns npos, the largest possible size,
        // and the loop reads on. Bytes after the end of the response would be dropped with it, so
        // a connection must have only one request pending at a time.
        while (response.size() < lengthOf(response)) {
            char buffer[4096];
            auto const size = TRY(socket_.read(buffer, sizeof buffer, context));
            if (size == 0)
                return fail("the daemon closed the connection after {}", text::quote(response));
            response.append(buffer, size);
        }
        return response.find(text) != response.npos ? Result<>() : fail("unexpected response: {}", response);
    }

    Result<> exchange(std::string_view request, std::string_view expected)
    {
        TRY(send(request));
        return expect(expected);
    }

private:
    explicit Connection(Socket socket)
        : socket_(std::move(socket))
    {
    }

    // With the head; "unlimited" as long as that isn't complete.
    static std::size_t lengthOf(std::string_view response)
    {
        // Matched in exactly this spelling. A response without this header never counts as
        // complete.
        constexpr std::string_view name = "Content-Length: ";
        auto const header = response.find(name);
        auto const headEnd = response.find("\r\n\r\n");
        if (header == response.npos || headEnd == response.npos)
            return response.npos;
        std::size_t bodySize = 0;
        // Stops at the first character that isn't a digit, which is the line break after the
        // number.
        std::from_chars(response.data() + header + name.size(), response.data() + headEnd, bodySize);
        // The 4 is the blank line's "\r\n\r\n". For "HTTP/1.1 200 OK\r\nContent-Length: 11", the
        // head ends at 35, so the response is complete at 35 + 4 + 11 = 50 bytes.
        return headEnd + 4 + bodySize;
    }

    Socket socket_;
};

constexpr std::string_view health = "GET /health HTTP/1.1\r\nHost: localhost\r\n\r\n";
constexpr std::string_view isHealthy = R"("ok":true)";

// The header is one whole line without its line break. It must not be empty, because the empty
// line would end the head before Content-Length.
std::string post(std::string_view path, std::string_view header, json::Object body)
{
    auto const text = json::encode(json::Value(std::move(body)));
    return fmt::format(
        "POST {} HTTP/1.1\r\nHost: localhost\r\n{}\r\nContent-Length: {}\r\n\r\n{}", path, header, text.size(), text);
}

std::string askToRun(std::string command, std::string const& run)
{
    json::Object input { { "command", std::move(command) } };
    return post("/internal/permission-request",
        fmt::format("X-Zelvik-Internal-Secret: {}", CodeAgentDaemon::internalSecret),
        { { "RunID", run }, { "ToolName", "Bash" }, { "ToolInput", std::move(input) } });
}

// Takes an id from heldRequests(). The response to this request only confirms it; the verdict
// itself goes to the connection that sent askToRun().
std::string allow(std::string const& requestId)
{
    return post("/code-agent/permission-decision", "Origin: zelvik-app://localhost",
        { { "ReqID", requestId }, { "Verdict", "allow" } });
}

constexpr std::string_view isAllowed = R"("verdict":"allow")";

// Measures a step that can fail.
Result<> measure(std::vector<double>& times, std::function<Result<>()> const& step)
{
    // Carries the step's result out of the lambda, as timed() returns only the duration. A failed
    // step leaves a time in the list too, so callers must stop on the error.
    Result<> done;
    times.push_back(timed([&] { done = step(); }));
    return done;
}

Result<> measureRules(CodeAgentDaemon const& daemon, std::string const& run)
{
    // Both kinds of request use this one connection, so neither time includes connecting.
    auto connection = TRY(Connection::open(daemon));
    auto const request = askToRun("npm test -- --run kettle", run);
    std::vector<double> decisions, healths;
    for (int i = 0; i < 5'000; ++i) {
        // The two requests take turns, so that a change in the machine's load affects both medians
        // alike.
        TRY(measure(healths, [&] { return connection.exchange(health, isHealthy); }));
        TRY(measure(decisions, [&] { return connection.exchange(request, isAllowed); }));
    }
    // With a median of 0.05 ms for GET /health, a decision may take 0.15 ms.
    auto const limit = 3 * median(healths);
    print({ "Permission decided by a rule", formatTime(median(decisions)), formatTime(median(healths)), "GET /health",
        "3 x = " + formatTime(limit), median(decisions) <= limit });
    return {};
}

// The ids of the requests that wait for the user, by their command. Waits until there are `count`.
Result<std::map<std::string, std::string>> heldRequests(
    CodeAgentDaemon const& daemon, std::string const& run, std::size_t count)
{
    std::map<std::string, std::string> ids;
    std::string stream;
    // The callback fails on purpose once it has enough ids, as that is how it leaves a stream that
    // would otherwise go on. An error in `ended` is therefore normal, and the number of ids
    // decides about success.
    auto const ended = daemon.attach(run, [&](std::string_view piece) -> Result<> {
        constexpr std::string_view prefix = "event: permission_request\ndata: ";
        stream += piece;
        // A blank line ends an event. What follows the last one stays in `stream` until the next
        // piece completes it, and `continue` also reaches the erase, so other events are dropped.
        for (std::size_t end; (end = stream.find("\n\n")) != stream.npos; stream.erase(0, end + 2)) {
            if (!stream.starts_with(prefix))
                continue;
            // The prefix has 32 bytes: if the blank line is at 100, the JSON is the 68 bytes from
            // 32 to 99.
            auto const request = TRY(json::decode(std::string_view(stream).substr(prefix.size(), end - prefix.size())));
            // A command that is already in the map isn't added again, so a repeated event doesn't
            // raise the count.
            ids.emplace(request.textAt("command"), request.textAt("reqId"));
        }
        return ids.size() < count ? Result<>() : fail("all are there");
    });
    if (ids.size() < count)
        return fail("only {} of {} requests are held: {}", ids.size(), count, ended ? "" : ended.error().text());
    return ids;
}

Result<> measureHeldRequests(CodeAgentDaemon const& daemon, std::string const& run)
{
    // New connections, as another program would open.
    auto const checkHealth = [&]() -> Result<> { return TRY(Connection::open(daemon)).exchange(health, isHealthy); };
    // 250 requests are held at first. Each decision releases one, so that 200 are still held after
    // the last.
    constexpr std::size_t decided = 50, held = 200;
    std::vector<double> before, healths, decisions;
    for (std::size_t i = 0; i < decided; ++i)
        TRY(measure(before, checkHealth));

    std::map<std::string, Connection> tools; // by the command that they want to run
    for (std::size_t i = 0; i < held + decided; ++i) {
        // The commands must differ, because they are the keys that lead from a request's id back
        // to its connection.
        auto const command = fmt::format("descale --kettle {}", i);
        auto tool = TRY(Connection::open(daemon));
        TRY(tool.send(askToRun(command, run)));
        tools.emplace(command, std::move(tool));
    }
    auto const ids = TRY(heldRequests(daemon, run, tools.size()));
    // The map is ordered by text, so 10 and 100 come before 2. It doesn't matter which 50 are
    // decided, as long as the command finds its connection.
    for (auto const& [command, id] : ids | std::views::take(decided)) {
        TRY(measure(healths, checkHealth));
        auto const decide = [&]() -> Result<> {
            auto page = TRY(Connection::open(daemon));
            TRY(page.exchange(allow(id), R"("ok":true)"));
            // The time ends when the waiting tool has its verdict, not when the page has its
            // confirmation. It includes opening the page's connection, as the baseline does.
            return tools.at(command).expect(isAllowed);
        };
        TRY(measure(decisions, decide));
    }

    // In milliseconds, for both rows. It is a fixed limit and not a multiple of the baseline.
    constexpr double limit = 10;
    auto const show = [&](char const* title, double time) {
        print({ title, formatTime(time), formatTime(median(before)), "GET /health, none held", formatTime(limit),
            time <= limit });
    };
    show("GET /health, 200 permissions held", median(healths));
    show("User's decision, 200 permissions held", median(decisions));
    return {};
}

Result<> measurePermissions()
{
    auto const daemon = TRY(CodeAgentDaemon::start(1, "exec sleep 1000"));
    auto const run = TRY(daemon->startRun());
    TRY(measureRules(*daemon, run));
    return measureHeldRequests(*daemon, run);
}

Benchmark const benchmark("permissions", measurePermissions);

} // namespace

} // namespace zelvik::bench
