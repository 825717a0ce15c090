#include "sync/sync_routes.h"

#include "base/queue.h"

namespace zelvik::sync {

namespace {

json::Object stepResult(Result<std::size_t> const& step)
{
    return { { "count", step.value_or(0) }, { "error", step ? std::string() : step.error().text() } };
}

json::Object wikiResult(WikiReport const& report)
{
    return { { "documents", stepResult(report.documents) }, { "spaces", stepResult(report.spaces) } };
}

} // namespace

void SyncRoutes::registerRoutes(api::RouteTable& routes)
{
    routes.add(
        { "/sync", api::Guard::localClient(), api::Profile::Desktop, std::bind_front(&SyncRoutes::handleSync, this) });
    routes.add({ "/sync/status", api::Guard::localClient(), api::Profile::Desktop,
        std::bind_front(&SyncRoutes::handleStatus, this) });
}

void SyncRoutes::handleStatus(http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "GET"))
        return;
    auto const status = sync_.status();
    auto const counts = sync_.countDocuments(request.context).value_or(wiki::DocumentCounts());
    http::writeJSON(reply, 200,
        json::Object { { "running", status.running > 0 }, { "finishedAt", status.finishedAt },
            { "last", status.last ? json::Value(wikiResult(*status.last)) : json::Value() },
            { "documents", json::Value(json::Object { { "stored", counts.stored }, { "total", counts.total } }) } });
}

void SyncRoutes::handleSync(http::Request& request, http::Reply& reply)
{
    if (request.method != "POST")
        return http::writePlainError(reply, 405, "method not allowed");

    // The desktop shell disconnects after three seconds, so the sync runs as a background task.
    auto const finished = std::make_shared<Queue<WikiReport>>(1);
    auto const started = tasks_.start(
        "sync", [&sync = sync_, finished](Context const& context) { finished->tryPush(sync.syncWiki(context)); });
    if (!started)
        return http::writeError(reply, 503, "the bridge is stopping");
    if (auto const report = finished->pop(request.context)) {
        http::writeJSON(reply, report->documents && report->spaces ? 200 : 206, wikiResult(*report));
    }
}

} // namespace zelvik::sync
