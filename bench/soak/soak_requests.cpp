/*
 * Sends requests to one life of the daemon and makes an error of any status but 200. They all pass
 * through sendRequest(), which adds the address, the body and the Origin header. Most callers get
 * the whole body at the end, while stream() cuts it into events as it arrives.
 */
#include "soak/soak_requests.h"

#include "base/text.h"

namespace zelvik::bench {

using namespace std::chrono_literals;

namespace {

Result<std::string> sendRequest(
    SoakDaemon::Life const& daemon, http::ClientRequest request, std::string_view path, std::string body)
{
    request.url = daemon.url + std::string(path);
    request.body = std::move(body);
    request.headers.set("Origin", "zelvik-app://localhost");
    // Kept for the error messages, as the request itself is moved into http::send.
    auto const method = request.method;
    auto response = TRY(within(
        fmt::format("{} {}", method, path), http::send(Context::background().withTimeout(60s), std::move(request))));
    if (response.status != 200)
        return fail("{} {}: HTTP {} {}", method, path, response.status, response.body);
    return std::move(response.body);
}

} // namespace

Result<std::string> send(SoakDaemon::Life const& daemon, std::string method, std::string_view path, std::string body)
{
    return sendRequest(daemon, { .method = std::move(method) }, path, std::move(body));
}

Result<json::Value> post(SoakDaemon::Life const& daemon, std::string_view path, json::Object body)
{
    return json::decode(TRY(send(daemon, "POST", path, json::encode(json::Value(std::move(body))))));
}

Result<> stream(
    SoakDaemon::Life const& daemon, std::string method, std::string_view path, std::string body, OnEvent const& onEvent)
{
    // Holds an event whose end hasn't arrived yet, since a piece can break off anywhere. After
    // "data: a\n" nothing is complete; when "\ndata: b\n\n" follows, onEvent gets "a" and then
    // "b".
    std::string pending;
    auto const onBody = [&](std::string_view piece) -> Result<> {
        pending += piece;
        for (std::size_t end; (end = pending.find("\n\n")) != pending.npos; pending.erase(0, end + 2)) {
            // Both point into pending. The loop erases the event only after onEvent has returned,
            // so onEvent must copy what it wants to keep.
            std::string_view name, data;
            for (auto const line : text::split(std::string_view(pending).substr(0, end), '\n')) {
                if (line.starts_with("event: "))
                    name = line.substr(7);
                else if (line.starts_with("data: "))
                    data = line.substr(6);
            }
            TRY(onEvent(name, data));
        }
        return {};
    };
    TRY(sendRequest(daemon, { .method = std::move(method), .onBody = onBody }, path, std::move(body)));
    return {};
}

Result<std::string> callTool(SoakDaemon::Life const& daemon, std::string_view name, json::Object arguments)
{
    json::Object const request { { "jsonrpc", "2.0" }, { "id", 1 }, { "method", "tools/call" },
        { "params", json::Object { { "name", name }, { "arguments", std::move(arguments) } } } };
    auto reply = TRY(send(daemon, "POST", "/mcp/messages", json::encode(json::Value(request))));
    // A tool that fails still answers with status 200 and reports the failure inside the result,
    // so send() can't notice it.
    if (reply.find(R"("isError":true)") != reply.npos)
        return fail("{}: {}", name, reply);
    return reply;
}

} // namespace zelvik::bench
