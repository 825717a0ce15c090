#include "builds/builds.h"

namespace zelvik::builds {

void Builds::registerRoutes(api::RouteTable& routes)
{
    routes.add({ "/code-agent/build", api::Guard::localClient(), api::Profile::All,
        std::bind_front(&Builds::handle<runs::codeAgentBuildRequest>, this, &BuildStarter::start) });
    routes.add({ "/code-agent/resume", api::Guard::localClient(), api::Profile::All,
        std::bind_front(&Builds::handle<runs::codeAgentResumeRequest>, this, &BuildStarter::resume) });
}

template <class Body>
void Builds::handle(Result<json::Object> (BuildStarter::*operation)(Context const&, Body) const, http::Request& request,
    http::Reply& reply) const
{
    if (!http::requireMethod(request, reply, "POST"))
        return;
    auto body = http::readJSON<Body>(request);
    if (!body)
        return http::writeError(reply, 400, "bad JSON: " + body.error().text());
    auto const started = (starter_.*operation)(request.context, *std::move(body));
    if (!started)
        return http::writeError(
            reply, started.error().is(Cause::HttpStatus) ? started.error().code() : 500, started.error().text());
    http::writeJSON(reply, 200, *started);
}

} // namespace zelvik::builds
