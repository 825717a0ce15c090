#include "sync/sync_routes.h"

#include "base/queue.h"

namespace zelvik::sync {

namespace {

struct SyncReport {
    Result<std::size_t> documents;
    Result<std::size_t> spaces;
};

json::Object stepResult(Result<std::size_t> const& step)
{
    return { { "count", step.value_or(0) }, { "error", step ? std::string() : step.error().text() } };
}

} // namespace

void SyncRoutes::registerRoutes(api::RouteTable& routes)
{
    routes.add(
        { "/sync", api::Guard::localClient(), api::Profile::Desktop, std::bind_front(&SyncRoutes::handleSync, this) });
}

void SyncRoutes::handleSync(http::Request& request, http::Reply& reply)
{
    if (request.method == "OPTIONS")
        return reply.send(204, "");
    if (request.method != "POST")
        return http::writePlainError(reply, 405, "method not allowed");

    // The desktop shell disconnects after three seconds, so the sync runs as a background task.
    auto const finished = std::make_shared<Queue<SyncReport>>(1);
    auto const started = tasks_.start("sync", [&sync = sync_, finished](Context const& context) {
        auto documents = sync.SyncDocuments(context);
        finished->tryPush({ std::move(documents), sync.SyncSpaces(context) });
    });
    if (!started)
        return http::writeError(reply, 503, "the bridge is stopping");
    if (auto const report = finished->pop(request.context)) {
        http::writeJSON(reply, report->documents && report->spaces ? 200 : 206,
            json::Object { { "documents", stepResult(report->documents) }, { "spaces", stepResult(report->spaces) } });
    }
}

} // namespace zelvik::sync
