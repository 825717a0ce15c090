/*
 * Answers the HTTP requests that list, install, import, select, warm and delete local models.
 * registerModelRoutes binds one shared ModelSetup to every handler; a handler checks the method,
 * reads the id or JSON body, calls the setup and writes a single JSON reply. Each error path
 * returns straight after writing its response, so a reply is not written twice. Installation is
 * the exception: it streams progress events, and its late failures travel inside the stream.
 */
#include "llmserver/model_routes.h"

#include "base/text.h"
#include "base/time_text.h"
#include "llmserver/import.h"

#include <algorithm>

namespace zelvik::llmserver {

namespace {

using http::Reply;
using http::Request;
using json::Object;

constexpr std::string_view itemPrefix = "/local-models/";
constexpr std::string_view installPrefix = "/local-models/install/";

// A body of {} leaves the engine empty, which setEngine() takes as a return to "auto".
struct EngineBody {
    std::string engine;
    static constexpr auto fields = json::fields(json::field("engine", &EngineBody::engine));
};

// Both the request and the reply of the enabled route. A missing field decodes as false, so {}
// switches the models off.
struct EnabledBody {
    bool enabled = false;
    static constexpr auto fields = json::fields(json::field("enabled", &EnabledBody::enabled));
};

struct PreferredBody {
    std::string model;
    static constexpr auto fields = json::fields(json::field("model", &PreferredBody::model));
};

struct ImportBody {
    std::string model_path;
    std::string mmproj_path;
    static constexpr auto fields = json::fields(
        json::field("model_path", &ImportBody::model_path), json::field("mmproj_path", &ImportBody::mmproj_path));
};

// Writes the error response if the body is invalid.
template <class Body>
std::optional<Body> readBody(Request& request, Reply& reply)
{
    auto body = http::readJSON<Body>(request);
    if (body)
        return *std::move(body);
    http::writeError(reply, 400, "invalid JSON: " + body.error().text());
    return std::nullopt;
}

// Translates errors from the setup: a choice that cannot be made is 400, touching a bundled model
// is 403, and anything else is 500.
void writeFailure(Reply& reply, Error const& error)
{
    http::writeError(reply, error.is(errInvalidChoice) ? 400 : error.is(errBundledModel) ? 403 : 500, error.text());
}

bool isUpdate(Request const& request)
{
    return request.method == "PUT" || request.method == "POST";
}

// Empty unless the path has exactly one segment after the prefix.
std::string_view idInPath(Request const& request, std::string_view prefix)
{
    // substr throws when the path is shorter than the prefix, so a handler may only pass the
    // prefix it is registered under. "/local-models/install/other/" gives "other", while
    // "/local-models/install/a/b" gives an empty id. The result points into request.path and must
    // not outlive it.
    auto id = std::string_view(request.path).substr(prefix.size());
    if (id.ends_with('/'))
        id.remove_suffix(1);
    return id.contains('/') ? "" : id;
}

Object toJSON(Installed const& model)
{
    Object object { { "id", model.ID }, { "kind", toString(model.Kind) }, { "purpose", toString(model.Purpose) },
        { "model_path", model.ModelPath.string() }, { "size_bytes", model.SizeBytes },
        { "installed_at", formatLocalRfc3339(model.InstalledAt) }, { "source", toString(model.Source) } };
    // The key is left out, not sent empty, for a model without a projector.
    if (!model.MmprojPath.empty())
        object["mmproj_path"] = model.MmprojPath.string();
    return object;
}

void handleLocalModelsRegistry(ModelSetup& setup, Request& request, Reply& reply)
{
    if (!http::requireMethod(request, reply, "GET"))
        return;
    // The catalogue comes from another server, so its failure is reported as 502 and does not pass
    // through writeFailure.
    auto const catalogue = setup.catalogue(request.context);
    if (!catalogue)
        return http::writeError(reply, 502, catalogue.error().text());
    http::writeJSON(reply, 200, *catalogue);
}

void handleLocalModelsInstalled(ModelSetup& setup, Request& request, Reply& reply)
{
    if (!http::requireMethod(request, reply, "GET"))
        return;
    auto const installed = setup.models().ListInstalled();
    if (!installed)
        return writeFailure(reply, installed.error());
    json::Value models; // stays null when nothing is installed
    for (auto const& model : *installed)
        models.push(toJSON(model));
    http::writeJSON(reply, 200, Object { { "models", std::move(models) } });
}

// Once the event stream has begun the status is already 200, so everything checkable beforehand,
// such as the id, is checked by the caller.
void streamInstall(ModelSetup& setup, ManifestModel const& entry, Request& request, Reply& reply)
{
    if (!http::beginEventStream(reply))
        return;
    // Derived from the request's context, so the installation ends with the request, and can also
    // be ended from here alone.
    Cancellation install(request.context);
    // A frame that cannot be written means the client has gone, and cancelling stops the download
    // nobody is following.
    auto const send = [&](Progress const& progress) {
        if (!http::writeSSE(reply, "", json::encode(progress)))
            install.cancel();
    };
    // An installation that was cut off gets no error frame: a stream without an end tells the page
    // to ask again. A genuine failure that setup.install() has already reported for one file is
    // followed by this closing frame for "model".
    if (auto const installed = setup.install(install.context(), entry, send); !installed && !install.context().ended())
        send({ .file = "model", .phase = "error", .error = installed.error().text() });
}

void handleLocalModelsInstall(ModelSetup& setup, Request& request, Reply& reply)
{
    if (!http::requireMethod(request, reply, "POST"))
        return;
    auto const id = idInPath(request, installPrefix);
    if (id.empty())
        return http::writeError(reply, 400, "model id required");
    auto const catalogue = setup.catalogue(request.context);
    if (!catalogue)
        return http::writeError(reply, 502, "fetch manifest: " + catalogue.error().text());
    // The iterator points into the local catalogue, which stays alive until streamInstall returns.
    auto const entry = std::ranges::find(catalogue->models, id, &ManifestModel::id);
    if (entry == catalogue->models.end())
        return http::writeError(reply, 404, fmt::format("model id not in manifest: {}", id));
    streamInstall(setup, *entry, request, reply);
}

void handleLocalModelsImport(ModelSetup& setup, Request& request, Reply& reply)
{
    if (!http::requireMethod(request, reply, "POST"))
        return;
    auto const body = readBody<ImportBody>(request, reply);
    if (!body)
        return;
    if (text::isBlank(body->model_path))
        return http::writeError(reply, 400, "model_path required");
    auto const id
        = ImportModel(request.context, setup.models().installedSourceDirs(), body->model_path, body->mmproj_path);
    if (!id)
        return http::writeError(reply, 400, id.error().text());
    http::writeJSON(reply, 200, Object { { "id", *id } });
}

void handleLocalModelsProbe(ModelSetup& setup, Request& request, Reply& reply)
{
    if (!http::requireMethod(request, reply, "GET"))
        return;
    http::writeJSON(reply, 200, setup.engineState(request.context));
}

void handleLocalModelsEngine(ModelSetup& setup, Request& request, Reply& reply)
{
    if (!isUpdate(request))
        return http::writeError(reply, 405, "PUT or POST only");
    auto const body = readBody<EngineBody>(request, reply);
    if (!body)
        return;
    if (auto const changed = setup.setEngine(body->engine); !changed)
        return writeFailure(reply, changed.error());
    // Sends the whole state back, as the probe route does, because the effective engine can differ
    // from the configured one.
    http::writeJSON(reply, 200, setup.engineState(request.context));
}

void handleLocalModelsKeepalive(ModelSetup& setup, Request& request, Reply& reply)
{
    if (!http::requireMethod(request, reply, "POST"))
        return;
    // The reply confirms only that the request was taken; it is the same when models are disabled
    // and nothing starts.
    setup.models().prewarm();
    http::writeJSON(reply, 200, Object { { "ok", true } });
}

void handleLocalModelsEnabled(ModelSetup& setup, Request& request, Reply& reply)
{
    if (isUpdate(request)) {
        auto const body = readBody<EnabledBody>(request, reply);
        if (!body)
            return;
        if (auto const changed = setup.setEnabled(body->enabled); !changed)
            return writeFailure(reply, changed.error());
    } else if (request.method != "GET") {
        return http::writeError(reply, 405, "GET or PUT only");
    }
    // Reads the stored value back, so GET and a successful update share one reply.
    http::writeJSON(reply, 200, EnabledBody { setup.enabled() });
}

void handleLocalModelsWarm(ModelSetup& setup, Request& request, Reply& reply)
{
    if (!http::requireMethod(request, reply, "GET"))
        return;
    std::string id(text::trim(request.queryValue("model")));
    // Without a model in the query the question is about the one that would be used by default;
    // with none installed the id stays empty and the answer is false.
    if (id.empty())
        id = setup.models().preferredInstalledModel().value_or(Installed()).ID;
    // The manager is null as long as none has been created, which counts as not warm. Asking does
    // not create one.
    auto const servers = setup.models().existingManager();
    http::writeJSON(reply, 200, Object { { "model", id }, { "warm", !id.empty() && servers && servers->IsWarm(id) } });
}

void handleLocalModelsPreferred(ModelSetup& setup, Request& request, Reply& reply)
{
    if (isUpdate(request)) {
        auto const body = readBody<PreferredBody>(request, reply);
        if (!body)
            return;
        // Trimming makes " c " select "c", and a blank name clears the preference.
        if (auto const changed = setup.setPreferred(text::trim(body->model)); !changed)
            return writeFailure(reply, changed.error());
    } else if (request.method != "GET") {
        return http::writeError(reply, 405, "GET or PUT only");
    }
    http::writeJSON(reply, 200, PreferredBody { setup.preferred() });
}

void handleLocalModelsItem(ModelSetup& setup, Request& request, Reply& reply)
{
    // The id is checked before the method, so GET on "a/b" is a 400 and not a 405.
    auto const id = idInPath(request, itemPrefix);
    if (id.empty())
        return http::writeError(reply, 400, "model id required");
    if (!http::requireMethod(request, reply, "DELETE"))
        return;
    // Succeeds for an id that is not installed too, which lets a client repeat a deletion or clear
    // an unfinished download.
    if (auto const removed = setup.remove(id); !removed)
        return writeFailure(reply, removed.error());
    http::writeJSON(reply, 200, Object { { "ok", true } });
}

} // namespace

void registerModelRoutes(api::RouteTable& routes, ModelSetup& setup)
{
    constexpr std::pair<std::string_view, void (*)(ModelSetup&, Request&, Reply&)> rows[] = {
        { "/local-models/registry", handleLocalModelsRegistry },
        { "/local-models/installed", handleLocalModelsInstalled },
        { installPrefix, handleLocalModelsInstall },
        { "/local-models/import", handleLocalModelsImport },
        { "/local-models/probe", handleLocalModelsProbe },
        { "/local-models/engine", handleLocalModelsEngine },
        { "/local-models/keepalive", handleLocalModelsKeepalive },
        { "/local-models/enabled", handleLocalModelsEnabled },
        { "/local-models/warm", handleLocalModelsWarm },
        { "/local-models/preferred", handleLocalModelsPreferred },
        { itemPrefix, handleLocalModelsItem },
    };
    for (auto const& [path, handler] : rows) {
        // Every row gets the same guard and profile, so a new route is limited to local clients by
        // being in the table. std::ref keeps bind_front from copying the setup, which therefore
        // has to outlive the route table.
        routes.add({ std::string(path), api::Guard::localClient(), api::Profile::Desktop,
            std::bind_front(handler, std::ref(setup)) });
    }
}

} // namespace zelvik::llmserver
