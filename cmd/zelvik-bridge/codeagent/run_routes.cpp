#include "codeagent/run_routes.h"

#include "base/text.h"
#include "generation/client_stream.h"
#include "generation/frames.h"
#include "git/workspace.h"
#include "runs/workspace_inspection.h"

namespace zelvik::codeagent {
namespace {

bool hasMethod(http::Request const& request, http::Reply& reply, std::string_view method)
{
    if (request.method == method)
        return true;
    http::writeError(reply, 405, fmt::format("{} only", method));
    return false;
}

struct StopRequest {
    std::string RunID;

    static constexpr auto fields = json::fields(json::field("RunID", &StopRequest::RunID));
};

} // namespace

void RunRoutes::registerRoutes(api::RouteTable& routes)
{
    using Handle = void (RunRoutes::*)(http::Request&, http::Reply&);
    std::pair<char const*, Handle> const rows[] = {
        { "/code-agent/run", &RunRoutes::handleCodeAgentRun },
        { "/code-agent/runs", &RunRoutes::handleCodeAgentRuns },
        { "/code-agent/patch", &RunRoutes::handleCodeAgentPatch },
        { "/code-agent/stop", &RunRoutes::handleCodeAgentStop },
        { "/code-agent/attach", &RunRoutes::handleCodeAgentAttach },
    };
    for (auto const& [path, handle] : rows)
        routes.add({ path, api::Guard::localClient(), api::Profile::All, std::bind_front(handle, this) });
}

void RunRoutes::handleCodeAgentRun(http::Request& request, http::Reply& reply)
{
    if (!hasMethod(request, reply, "POST"))
        return;
    auto body = http::readJSON<codeAgentRunRequest>(request);
    if (!body)
        return http::writeError(reply, 400, "bad JSON: " + body.error().text());
    auto const mode = agentcli::normalizeRunMode(body->Mode);
    auto const started = starter_.start(request.context, *std::move(body));
    if (!started)
        return http::writeError(
            reply, started.error().is(Cause::HttpStatus) ? started.error().code() : 500, started.error().text());
    http::writeJSON(reply, 200,
        json::Object {
            { "id", started->ID },
            { "branch", started->Branch },
            { "baseBranch", started->BaseBranch },
            { "cli", started->Cli },
            { "state", started->State },
            { "conversationId", started->ConversationID },
            { "mode", mode },
        });
}

void RunRoutes::handleCodeAgentRuns(http::Request& request, http::Reply& reply)
{
    if (!hasMethod(request, reply, "GET"))
        return;
    auto const inspected = request.queryValue("inspectRunId");
    if (inspected.empty()) {
        json::Array all;
        for (auto const& record : runs_.codeAgents().list())
            all.push_back(json::Raw { json::encode(record) });
        return http::writeJSON(reply, 200, json::Object { { "runs", std::move(all) } });
    }

    auto const run = runs_.codeAgents().get(inspected);
    if (!run)
        return http::writeError(reply, 404, "run not found");
    auto const record = run->record();
    auto listed = json::decode(json::encode(record)).value_or(json::Value());
    if (text::isOneOf(record.State, { runs::RunState::stopped, runs::RunState::done })) {
        auto const inspection = runs::inspectAutomationWorkspace(request.context, record);
        if (!inspection)
            return http::writeError(reply, 409, "The stopped workspace could not be inspected");
        listed["workspaceFingerprint"] = inspection->fingerprint;
        listed["workspaceProgressJSON"] = inspection->report;
    }
    http::writeJSON(reply, 200, json::Object { { "runs", json::Array { std::move(listed) } } });
}

void RunRoutes::handleCodeAgentPatch(http::Request& request, http::Reply& reply)
{
    if (!hasMethod(request, reply, "GET"))
        return;
    auto const run = runs_.codeAgents().get(text::trim(request.queryValue("runId")));
    if (!run)
        return http::writeError(reply, 404, "run not found");
    auto const record = run->record();
    if (text::isBlank(record.BaseBranch))
        return http::writeJSON(reply, 200, json::Object { { "patch", "" } });

    Path const folder = record.runDir();
    auto const base = git::resolveBase(request.context, folder, text::trim(record.BaseBranch));
    // The user's own settings for diffs must not change the form.
    auto const patch = git::gitRun(request.context, folder,
        { "diff", "--no-ext-diff", "--no-color", "--src-prefix=a/", "--dst-prefix=b/", base + "...HEAD" });
    if (patch)
        http::writeJSON(reply, 200, json::Object { { "patch", *patch } });
    else
        http::writeJSON(reply, 200, json::Object { { "patch", "" }, { "error", git::gitMessage(patch.error()) } });
}

void RunRoutes::handleCodeAgentStop(http::Request& request, http::Reply& reply)
{
    if (!hasMethod(request, reply, "POST"))
        return;
    auto const body = http::readJSON<StopRequest>(request);
    if (!body)
        return http::writeError(reply, 400, "bad JSON: " + body.error().text());
    auto const run = runs_.codeAgents().get(text::trim(body->RunID));
    if (!run)
        return http::writeError(reply, 404, "run not found");
    http::writeJSON(reply, 200, json::Object { { "stopped", runs_.stopCodeAgentRun(*run) } });
}

void RunRoutes::handleCodeAgentAttach(http::Request& request, http::Reply& reply)
{
    if (!hasMethod(request, reply, "GET") || !http::beginEventStream(reply))
        return;
    auto const key = std::string(text::trim(request.queryValue("runId")));
    auto const generation = generations_.get(key);
    auto const subscription = generation ? generation->subscribe() : generation::Subscription();
    if (!subscription.content.empty() && !generation::forwardContentChunk(reply, subscription.content))
        return;
    if (subscription.done()) {
        (void)reply.write(generation::doneFrame);
        return;
    }
    for (auto const& held : permissions_.pendingFor(key)) {
        if (!reply.write(held.frame()))
            return;
    }
    generation::forwardFrames(request.context, *subscription.frames, reply);
}

} // namespace zelvik::codeagent
