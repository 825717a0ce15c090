#include "codeagent/setup_routes.h"

#include "api/origins.h"
#include "base/text.h"
#include "codeagent/cli_install.h"
#include "codeagent/subscription_export.h"
#include "lib/bridgeprotocol/execution.h"
#include "providers/managed_health.h"

#include <future>
#include <mutex>

namespace zelvik::codeagent {
namespace {

constexpr char unsupportedTool[] = "unsupported cli: expected claude, codex, or cursor";

struct SetupBody {
    std::string cli;
    std::string adapter_id;
    std::string action;
    bool consent = false;

    static constexpr auto fields
        = json::fields(json::field("cli", &SetupBody::cli), json::field("adapter_id", &SetupBody::adapter_id),
            json::field("action", &SetupBody::action), json::field("consent", &SetupBody::consent));
};

struct AdapterRow {
    std::string_view id;
    std::string_view label;
    std::string_view cli;
    std::vector<std::string> credentialFormats;
    std::vector<std::string> actions;
};

std::vector<AdapterRow> const& adapters()
{
    static std::vector<AdapterRow> const rows = {
        { "claude-code", "Claude Code", "claude", { "claude.credentials-json.v1" },
            { "install", "login", "export-credential" } },
        { "codex-cli", "Codex CLI", "codex", { "codex.auth-json.v1" }, { "install", "login", "export-credential" } },
        { "opencode", "OpenCode", "opencode", { "opencode.api-key.v1", "openrouter.api-key.v1" }, { "login" } },
        { "cursor-agent", "Cursor", "cursor", {}, { "install", "login" } },
    };
    return rows;
}

struct setupAdapterView {
    std::string id;
    std::string label;
    bool installed = false;
    bool signed_in = false;
    std::vector<std::string> credential_formats;
    std::vector<std::string> actions;
    std::string health;
    std::string version;
    std::string update_available;
    std::string message;
    bool verified = false;

    static constexpr auto fields = json::fields(json::field("id", &setupAdapterView::id),
        json::field("label", &setupAdapterView::label), json::field("installed", &setupAdapterView::installed),
        json::field("signed_in", &setupAdapterView::signed_in),
        json::optional("credential_formats", &setupAdapterView::credential_formats),
        json::field("actions", &setupAdapterView::actions), json::optional("health", &setupAdapterView::health),
        json::optional("version", &setupAdapterView::version),
        json::optional("update_available", &setupAdapterView::update_available),
        json::optional("message", &setupAdapterView::message), json::field("verified", &setupAdapterView::verified));
};

bool isSetupCLI(std::string_view cli)
{
    return text::isOneOf(cli, { "claude", "codex", "cursor", "opencode" });
}

std::string normalizedCLI(std::string_view cli)
{
    return text::toLower(text::trim(cli));
}

// Only the pages that the desktop shell shows may change this computer's tools.
api::Guard setupPages()
{
    return api::Guard::credential([](http::Request& request, http::Reply& reply) {
        if (api::desktopSetupOriginAllowed(request.headers.get("Origin")))
            return true;
        http::writeError(reply, 403, "origin not allowed");
        return false;
    });
}

// Writes the events of an install, whole and one at a time, from several threads.
class InstallEvents {
public:
    explicit InstallEvents(http::Reply& reply)
        : reply_(reply)
    {
    }

    void send(json::Object event)
    {
        std::lock_guard lock(mutex_);
        (void)http::writeSSE(reply_, "", json::encode(json::Value(std::move(event))));
    }

    void sendLine(std::string_view line) { send({ { "phase", "running" }, { "line", line } }); }

private:
    std::mutex mutex_; // held while an event is written
    http::Reply& reply_;
};

} // namespace

void SetupRoutes::registerRoutes(api::RouteTable& routes)
{
    using Handle = void (SetupRoutes::*)(http::Request&, http::Reply&);
    std::pair<char const*, Handle> const rows[] = {
        { "/setup/install-cli", &SetupRoutes::handleSetupInstallCli },
        { "/setup/cli-login", &SetupRoutes::handleSetupCliLogin },
        { "/setup/cli-login-status", &SetupRoutes::handleSetupCliLoginStatus },
        { "/setup/export-subscription", &SetupRoutes::handleSetupExportSubscription },
        { "/setup/adapters", &SetupRoutes::handleSetupAdapters },
        { "/setup/adapter-action", &SetupRoutes::handleSetupAdapterAction },
    };
    for (auto const& [path, handle] : rows)
        routes.add({ path, setupPages(), api::Profile::Desktop, std::bind_front(handle, this) });
}

void SetupRoutes::handleSetupInstallCli(http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "POST"))
        return;
    auto const cli = normalizedCLI(http::readJSON<SetupBody>(request).value_or(SetupBody()).cli);
    if (isSetupCLI(cli))
        installCLI(request, reply, cli);
    else
        http::writeError(reply, 400, unsupportedTool);
}

void SetupRoutes::installCLI(http::Request& request, http::Reply& reply, std::string const& cli)
{
    if (cli == "opencode")
        return http::writeError(reply, 400, "OpenCode is managed by the desktop installation");
    if (!http::beginEventStream(reply))
        return;
    InstallEvents events(reply);
    auto const step = cliInstallCommand(launcher_, installEnvMode(request.context, launcher_, cli), cli);
    if (auto const* manual = std::get_if<setupInstallAction>(&step)) {
        if (auto const opened = openExternalURL(launcher_.environment(), manual->url); !opened)
            events.sendLine("Could not open the installer automatically: " + opened.error().text());
        return events.send({ { "phase", "action" }, { "action", manual->action }, { "url", manual->url },
            { "label", manual->label }, { "message", manual->message } });
    }

    auto const& install = std::get<InstallCommand>(step);
    events.sendLine("$ " + install.shown);
    auto const passOn = [&](std::string_view line) { events.sendLine(line); };
    auto const child = ChildProcess::start(install.command, { .onOutputLine = passOn, .onErrorLine = passOn });
    if (child)
        (*child)->closeInput();
    auto const exit = child ? (*child)->wait(request.context) : Result<Exit>(fail(child.error()));
    if (!exit || !exit->succeeded())
        return events.send({ { "phase", "error" },
            { "error", exit ? fmt::format("exit status {}", exit->status) : exit.error().text() } });

    launcher_.resetCLILaunchCache();
    tasks_.start("refresh after an install", listeners_.onInstalled);
    events.send({ { "phase", "done" } });
}

void SetupRoutes::handleSetupCliLogin(http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "POST"))
        return;
    auto const cli = normalizedCLI(http::readJSON<SetupBody>(request).value_or(SetupBody()).cli);
    if (isSetupCLI(cli))
        signIn(request, reply, cli);
    else
        http::writeError(reply, 400, unsupportedTool);
}

void SetupRoutes::signIn(http::Request& request, http::Reply& reply, std::string const& cli)
{
    auto const setup = launch::managedCLISetup(request.context, launcher_, localDataFolder(), cli);
    if (!setup)
        return http::writeError(reply, 400, setup.error().text());
    if (!setup->executable.Mode.found)
        return http::writeError(reply, 404, launch::cliNotFoundMessage(cli));

    auto folder = std::string(text::trim(launcher_.currentDevEnv().ProjectRoot));
    if (folder.empty())
        folder = launcher_.environment().value("HOME");
    if (auto const opened
        = launch::openManagedProviderLogin(launcher_, setup->signInArgs, setup->environment, folder, setup->executable);
        !opened)
        return http::writeError(reply, 500, opened.error().text());
    auto words = setup->signInArgs;
    words.insert(words.begin(), launch::cliBinary(cli));
    http::writeJSON(reply, 200, json::Object { { "launched", true }, { "command", text::join(words, " ") } });
}

void SetupRoutes::handleSetupCliLoginStatus(http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "GET"))
        return;
    auto const cli = normalizedCLI(request.queryValue("cli"));
    if (!isSetupCLI(cli))
        return http::writeError(reply, 400, "unsupported cli");
    auto const status = launch::managedCLISetupStatus(request.context, launcher_, localDataFolder(), cli);
    if (status.Authenticated)
        tasks_.start("refresh after a sign-in",
            [onSignedIn = listeners_.onSignedIn, cli](Context const& context) { onSignedIn(context, cli); });
    http::writeJSON(reply, 200, json::Object { { "signedIn", status.Authenticated } });
}

void SetupRoutes::handleSetupExportSubscription(http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "POST"))
        return;
    auto const body = http::readJSON<SetupBody>(request);
    if (!body)
        return http::writeError(reply, 400, "invalid request");
    exportSubscription(request, reply, normalizedCLI(body->cli), body->consent);
}

void SetupRoutes::exportSubscription(http::Request& request, http::Reply& reply, std::string const& cli, bool consent)
{
    if (!text::isOneOf(cli, { "claude", "codex" }))
        return http::writeError(reply, 400, "unsupported cli: expected claude or codex");
    if (!consent)
        return http::writeError(reply, 400, "explicit consent is required");
    auto const& context = request.context;
    if (!launch::managedCLISetupStatus(context, launcher_, localDataFolder(), cli).Authenticated)
        return http::writeError(reply, 400, "finish signing in before connecting this subscription");
    auto const setup = launch::managedCLISetup(context, launcher_, localDataFolder(), cli);
    if (!setup)
        return http::writeError(reply, 400, "managed subscription setup is unavailable");
    auto const subscription = readManagedSubscriptionCredential(context, launcher_, *setup);
    if (!subscription)
        return http::writeError(reply, 400, "could not read local subscription credentials");
    http::writeJSON(reply, 200, *subscription);
}

void SetupRoutes::handleSetupAdapters(http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "GET"))
        return;
    // At the same time, because a slow tool takes many seconds.
    std::vector<std::future<launch::managedSetupStatus>> statuses;
    for (auto const& adapter : adapters())
        statuses.push_back(std::async(std::launch::async, [&, cli = adapter.cli] {
            return launch::managedCLISetupStatus(request.context, launcher_, localDataFolder(), cli);
        }));
    std::vector<setupAdapterView> views;
    for (std::size_t i = 0; i < statuses.size(); ++i) {
        auto const& adapter = adapters()[i];
        auto const status = statuses[i].get();
        auto const health = providers::managedHealth(status, {}, systemClock().now());
        views.push_back({ std::string(adapter.id), std::string(adapter.label), status.Installed, status.Authenticated,
            adapter.credentialFormats, adapter.actions, health.State, health.Version, health.UpdateAvailable,
            status.Message, status.Verified });
    }
    json::Writer writer;
    writer.open('{');
    writer.key("adapters");
    json::write(writer, views);
    writer.close('}');
    http::writeJSONText(reply, 200, writer.take());
}

void SetupRoutes::handleSetupAdapterAction(http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "POST"))
        return;
    auto const body = http::readJSON<SetupBody>(request);
    if (!body)
        return http::writeError(reply, 400, "invalid request");
    std::string const cli(bridgeprotocol::AdapterCLI(body->adapter_id));
    auto const action = text::trim(body->action);
    if (!isSetupCLI(cli) || !text::isOneOf(action, { "install", "login", "export-credential" }))
        return http::writeError(reply, 400, "adapter action is not supported");
    if (action == "install")
        return installCLI(request, reply, cli);
    if (action == "login")
        return signIn(request, reply, cli);
    if (cli == "cursor" || cli == "opencode")
        return http::writeError(reply, 400,
            fmt::format("credential export is not supported for {}", cli == "cursor" ? "Cursor" : "OpenCode"));
    exportSubscription(request, reply, cli, body->consent);
}

} // namespace zelvik::codeagent
