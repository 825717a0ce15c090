#include "embeddings/embedding_routes.h"

#include "base/text.h"

namespace zelvik::embeddings {

namespace {

constexpr std::size_t longestBody = 64 << 10;

struct ChosenModel {
    std::string model;

    static constexpr auto fields = json::fields(json::field("model", &ChosenModel::model));
};

} // namespace

void EmbeddingRoutes::registerRoutes(api::RouteTable& routes)
{
    routes.add({ "/local-models/embedding", api::Guard::localClient(), api::Profile::Desktop,
        std::bind_front(&EmbeddingRoutes::handleLocalEmbeddingModel, this) });
}

void EmbeddingRoutes::handleLocalEmbeddingModel(http::Request& request, http::Reply& reply)
{
    if (request.method == "PUT")
        return choose(request, reply);
    if (request.method != "GET")
        return http::writeError(reply, 405, "GET or PUT only");
    auto const configured = config_.snapshot().embedding_model;
    auto const effective = models_.localEmbeddingInstalled().value_or(llmserver::Installed());
    http::writeJSON(reply, 200,
        json::Object { { "model", text::trim(configured) }, { "effective_model", effective.ID },
            { "available", !effective.ID.empty() } });
}

void EmbeddingRoutes::choose(http::Request& request, http::Reply& reply)
{
    auto const given = http::readJSON<ChosenModel>(request, longestBody);
    if (!given)
        return http::writeError(reply, 400, "invalid JSON: " + given.error().text());
    std::string model(text::trim(given->model));
    if (!model.empty()) {
        if (auto const known = models_.findInstalledModel(model); !known)
            return http::writeError(reply, 400, known.error().text());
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

} // namespace zelvik::embeddings
