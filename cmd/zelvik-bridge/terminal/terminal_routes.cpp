#include "terminal/terminal_routes.h"

#include "agentcli/chat_workspace.h"
#include "agentcli/command_lines.h"
#include "api/origins.h"
#include "base/text.h"
#include "launch/external_terminal.h"
#include "launch/terminal_session.h"
#include "net/websocket.h"

#include <algorithm>
#include <array>
#include <thread>

namespace zelvik::terminal {
namespace {

constexpr std::size_t messageLimit = 32 << 10;
constexpr std::uint16_t largestSize = 1000;

struct terminalControl {
    std::string type;
    std::uint16_t cols = 0;
    std::uint16_t rows = 0;

    static constexpr auto fields = json::fields(json::field("type", &terminalControl::type),
        json::field("cols", &terminalControl::cols), json::field("rows", &terminalControl::rows));
};

void sendError(http::WebSocket& page, std::string message, int code, std::string_view reason)
{
    (void)page.sendText(
        json::encode(json::Value(json::Object { { "type", "error" }, { "message", std::move(message) } })));
    page.close(code, reason);
}

void resize(launch::ptySession& terminal, std::string_view message)
{
    auto const control = json::decode<terminalControl>(message);
    if (control && control->type == "resize" && control->cols > 0 && control->rows > 0)
        (void)terminal.Resize({ std::min(control->cols, largestSize), std::min(control->rows, largestSize) });
}

// Passes output and keys on until the shell ends or the page leaves.
void pumpTerminal(Context const& context, http::WebSocket& page, launch::ptySession& terminal)
{
    Cancellation open(context);
    std::jthread const output([&] {
        std::array<char, messageLimit> buffer;
        while (auto const size = terminal.Read(buffer.data(), buffer.size())) {
            if (*size > 0 && !page.sendBinary({ buffer.data(), *size }))
                return open.cancel();
        }
        (void)page.sendText(R"({"code":0,"type":"exit"})");
        page.close(1000, "exited");
        open.cancel();
    });
    while (auto const message = page.receive(open.context())) {
        if (!message->binary)
            resize(terminal, message->data);
        else if (!terminal.Write(message->data))
            break;
    }
    terminal.Close(); // ends the output
}

// The tool that the request names; none if it has no terminal. The response has then been sent.
std::optional<std::string> requestedTool(http::Request const& request, http::Reply& reply)
{
    auto cli = agentcli::normalizeCLI(request.queryValue("cli"));
    if (text::isOneOf(cli, { "claude", "codex" }))
        return cli;
    http::writeError(reply, 400, fmt::format("unsupported cli: {} (expected claude or codex)", cli));
    return std::nullopt;
}

} // namespace

void TerminalRoutes::registerRoutes(api::RouteTable& routes)
{
    routes.add({ "/code-agent/terminal", api::Guard::localClient(), api::Profile::Desktop,
        std::bind_front(&TerminalRoutes::handleCodeAgentTerminal, this) });
    routes.add({ "/code-agent/open-terminal", api::Guard::localClient(), api::Profile::Desktop,
        std::bind_front(&TerminalRoutes::handleCodeAgentOpenTerminal, this) });
}

void TerminalRoutes::handleCodeAgentTerminal(http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "GET"))
        return;
    auto const cli = requestedTool(request, reply);
    if (!cli)
        return;
    auto const accepted
        = http::acceptWebSocket(request, reply, api::bridgeWSOriginPatterns(), { .messageLimit = messageLimit });
    if (!accepted)
        return;
    auto& page = **accepted;

    auto const mode = launcher_.resolveCLILaunch(request.context, *cli);
    if (!mode.found)
        return sendError(page, launch::cliNotFoundMessage(*cli), 1000, "cli not found");
    auto const folder = agentcli::chatCLIWorkspace(config_);
    if (!folder)
        return sendError(page, "could not prepare workspace: " + folder.error().text(), 1011, "workspace");
    auto started = launch::startTerminalPTY(request.context, launcher_, folder->native(), mode);
    if (!started)
        return sendError(
            page, fmt::format("could not start a terminal for {}: {}", *cli, started.error().text()), 1011, "spawn");
    std::shared_ptr<launch::ptySession> const terminal = *std::move(started);
    {
        std::lock_guard lock(mutex_);
        std::erase_if(open_, [](auto const& other) { return other.expired(); });
        open_.push_back(terminal);
    }
    pumpTerminal(request.context, page, *terminal);
}

std::int64_t TerminalRoutes::runningPrograms() const
{
    std::unique_lock lock(mutex_);
    auto const open = open_;
    lock.unlock();
    return std::ranges::count_if(open, [](auto const& entry) {
        auto const terminal = entry.lock();
        return terminal && terminal->RunsProgram();
    });
}

void TerminalRoutes::handleCodeAgentOpenTerminal(http::Request& request, http::Reply& reply)
{
    auto const cli = requestedTool(request, reply);
    if (!cli)
        return;
    auto const folder = agentcli::chatCLIWorkspace(config_);
    if (!folder)
        return http::writeError(reply, 500, "could not prepare workspace: " + folder.error().text());
    auto const mode = launcher_.resolveCLILaunch(request.context, *cli);
    if (auto const opened = launch::openExternalTerminal(launcher_, mode, *cli, folder->native()); !opened)
        return http::writeError(reply, 500, opened.error().text());
    http::writeJSON(reply, 200, json::Object { { "ok", true } });
}

} // namespace zelvik::terminal
