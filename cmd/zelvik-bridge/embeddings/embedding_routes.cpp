#include "embeddings/embedding_routes.h"

#include "base/text.h"

namespace zelvik::embeddings {

namespace {

constexpr std::size_t bodyLimit = 64 << 10;
constexpr std::size_t searchBodyLimit = 1 << 20;

struct ModelRequest {
    std::string model;

    static constexpr auto fields = json::fields(json::field("model", &ModelRequest::model));
};

} // namespace

void EmbeddingRoutes::registerRoutes(api::RouteTable& routes)
{
    routes.add({ "/local-models/embedding", api::Guard::localClient(), api::Profile::Desktop,
        std::bind_front(&EmbeddingRoutes::handleLocalEmbeddingModel, this) });
    routes.add({ std::string(semanticSearchPath), api::Guard::localClient(), api::Profile::Desktop,
        std::bind_front(&EmbeddingRoutes::handleSearch, this) });
}

void EmbeddingRoutes::handleLocalEmbeddingModel(http::Request& request, http::Reply& reply)
{
    if (request.method == "PUT")
        return setModel(request, reply);
    if (request.method != "GET")
        return http::writeError(reply, 405, "GET or PUT only");
    auto const configured = config_.snapshot().embedding_model;
    auto const effective = models_.localEmbeddingInstalled().value_or(llmserver::Installed());
    http::writeJSON(reply, 200,
        json::Object { { "model", text::trim(configured) }, { "effective_model", effective.ID },
            { "available", !effective.ID.empty() } });
}

void EmbeddingRoutes::setModel(http::Request& request, http::Reply& reply)
{
    auto const body = http::readJSON<ModelRequest>(request, bodyLimit);
    if (!body)
        return http::writeError(reply, 400, "invalid JSON: " + body.error().text());
    std::string model(text::trim(body->model));
    if (!model.empty()) {
        if (auto const installed = models_.findInstalledModel(model); !installed)
            return http::writeError(reply, 400, installed.error().text());
    }

    bool const disabled = model.empty();
    if (disabled)
        model = "disabled";
    if (auto const saved = config_.change([&](Config& config) { config.embedding_model = model; }); !saved)
        return http::writeError(reply, 500, "save config: " + saved.error().text());
    embeddings_.disable(disabled);
    if (disabled)
        models_.stopServers();
    else
        embeddings_.scheduleLocalEmbeddingRefresh();
    http::writeJSON(reply, 200, json::Object { { "model", model }, { "available", !disabled } });
}

void EmbeddingRoutes::handleSearch(http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "POST"))
        return;
    auto const query = http::readJSON<SemanticQuery>(request, searchBodyLimit);
    if (!query)
        return http::writeError(reply, 400, "invalid JSON: " + query.error().text());
    auto const matches = search_.find(request.context, config_.snapshot().tenant_id, *query);
    if (!matches)
        return http::writeError(reply, 503, matches.error().text());
    http::writeJSON(reply, 200, *matches);
}

} // namespace zelvik::embeddings
