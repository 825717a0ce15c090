#include "hub/cross_origin.h"

#include "core/origins.h"

namespace zelvik {

http::Handler corsWrap(http::Handler routes)
{
    return [routes = std::move(routes)](http::Request& request, http::Reply& reply) {
        auto const origin = request.headers.get("Origin");
        // Callbacks of the bridge's own processes: no page has any business there.
        if (!origin.empty() && request.path.starts_with("/internal/"))
            return http::writePlainError(reply, 403, "forbidden");
        if (!terminalOriginAllowed(origin))
            return http::writePlainError(reply, 403, "origin not allowed");

        reply.headers.set("Access-Control-Allow-Origin", origin.empty() ? "*" : std::string(origin));
        reply.headers.set("Access-Control-Allow-Methods", "GET, POST, PUT, DELETE, OPTIONS");
        reply.headers.set("Access-Control-Allow-Headers", "Content-Type, Authorization, X-Zelvik-Conversation-Id");
        reply.headers.set("Access-Control-Expose-Headers",
            "X-Zelvik-Bridge-Owns-Persistence, Content-Range, Accept-Ranges, Content-Length");
        reply.headers.set("Access-Control-Max-Age", "300");
        if (request.method == "OPTIONS")
            return reply.send(204, "");
        routes(request, reply);
    };
}

} // namespace zelvik
