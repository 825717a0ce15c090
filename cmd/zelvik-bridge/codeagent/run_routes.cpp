#include "codeagent/run_routes.h"

#include "base/text.h"
#include "generation/client_stream.h"
#include "generation/frames.h"
#include "git/git.h"
#include "runs/run_diff.h"
#include "runs/workspace_inspection.h"

namespace zelvik::codeagent {

void RunRoutes::registerRoutes(api::RouteTable& routes)
{
    using Handle = void (RunRoutes::*)(http::Request&, http::Reply&);
    std::pair<char const*, Handle> const rows[] = {
        { "/code-agent/run", &RunRoutes::handleCodeAgentRun },
        { "/code-agent/runs", &RunRoutes::handleCodeAgentRuns },
        { "/code-agent/patch", &RunRoutes::handleCodeAgentPatch },
        { "/code-agent/attach", &RunRoutes::handleCodeAgentAttach },
    };
    for (auto const& [path, handle] : rows)
        routes.add({ path, api::Guard::localClient(), api::Profile::All, std::bind_front(handle, this) });
}

void RunRoutes::handleCodeAgentRun(http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "POST"))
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
    if (!http::requireMethod(request, reply, "GET"))
        return;
    auto const inspected = request.queryValue("inspectRunId");
    if (inspected.empty()) {
        json::Array all;
        for (auto const& record : runs_.codeAgents().list()) {
            if (!runs_.isAboutToBeDeleted(record))
                all.push_back(json::Raw { json::encode(record) });
        }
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
    if (!http::requireMethod(request, reply, "GET"))
        return;
    auto const run = runs_.codeAgents().get(text::trim(request.queryValue("runId")));
    if (!run)
        return http::writeError(reply, 404, "run not found");
    if (auto const patch = runs::committedPatch(request.context, run->record()))
        http::writeJSON(reply, 200, json::Object { { "patch", *patch } });
    else
        http::writeJSON(reply, 200, json::Object { { "patch", "" }, { "error", git::gitMessage(patch.error()) } });
}

void RunRoutes::handleCodeAgentAttach(http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "GET"))
        return;
    auto const key = std::string(text::trim(request.queryValue("runId")));
    auto const generation = generations_.get(key);
    // Subscribed before the headers are sent: a client that has them gets every later frame.
    auto const subscription = generation ? generation->subscribe() : generation::Subscription();
    if (!http::beginEventStream(reply))
        return;
    if (!subscription.content.empty() && !generation::forwardContentChunk(reply, subscription.content))
        return;
    if (!subscription.steps.empty() && !reply.write(subscription.steps))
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
