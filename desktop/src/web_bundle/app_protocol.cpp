#include "web_bundle/app_protocol.h"

#include "base/log.h"
#include "common/whole_file.h"
#include "web_bundle/media_types.h"
#include "web_bundle/relative_name.h"
#include "web_bundle/web_bundles.h"

namespace zelvik {
namespace {

// Older versions of the pages installed a service worker that serves from its own caches.
constexpr std::string_view SERVICE_WORKER_SCRIPT
    = R"js(// Replaces an earlier worker: deletes its caches, unregisters itself and reloads its pages.
self.addEventListener('install', () => {
  self.skipWaiting()
})

self.addEventListener('activate', (event) => {
  event.waitUntil(uninstall())
})

async function uninstall() {
  let hadCaches = false
  try {
    const names = await caches.keys()
    hadCaches = names.length > 0
    await Promise.all(names.map((name) => caches.delete(name)))
  } catch {}
  try {
    await self.registration.unregister()
  } catch {}
  if (!hadCaches) return
  try {
    const pages = await self.clients.matchAll({ type: 'window' })
    await Promise.all(pages.map((page) => page.navigate(page.url)))
  } catch {}
}
)js";

AppResponse found_response(std::string_view media_type, std::string content)
{
    return { 200, { { "Content-Type", media_type }, { "Cache-Control", "no-cache" } }, std::move(content) };
}

AppResponse empty_response(int status)
{
    return { status, {}, {} };
}

} // namespace

std::string_view AppResponse::header(std::string_view name) const
{
    for (auto const& [key, value] : headers) {
        if (key == name)
            return value;
    }
    return {};
}

std::vector<std::string> asset_path_candidates(std::string_view relative_path)
{
    auto const name = normalize_name(relative_path);
    if (!name)
        return {};
    if (name->empty())
        return { "index.html" };
    if (extension_of(*name))
        return { *name };

    std::vector<std::string> candidates { *name };
    for (std::string_view folder = *name; !folder.empty();) {
        candidates.push_back(std::string(folder) + "/index.html");
        auto const parent = folder.rfind('/');
        folder = folder.substr(0, parent == std::string_view::npos ? 0 : parent);
    }
    candidates.emplace_back("index.html");
    return candidates;
}

AppProtocol::AppProtocol(WebBundles& bundles, AssetTable const& built_in, Log& log)
    : bundles_(bundles)
    , built_in_(built_in)
    , log_(log)
{
}

AppResponse AppProtocol::handle_app_protocol(std::string_view request_path)
{
    auto path = request_path;
    if (path.empty() || path == "/")
        path = "/index.html";
    path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));

    if (path == "splash.html")
        return serve_embedded_asset(path);
    if (path == "sw.js") {
        auto response = found_response("text/javascript", std::string(SERVICE_WORKER_SCRIPT));
        response.headers.emplace_back("Service-Worker-Allowed", "/");
        return response;
    }

    auto const folder = bundles_.served_bundle();
    if (!folder)
        return serve_embedded_asset(path);
    if (std::error_code ignored; !std::filesystem::exists(*folder / "index.html", ignored)) {
        bundles_.switch_served_bundle();
        return serve_embedded_asset(path);
    }
    return serve_bundle_file(*folder, path);
}

AppResponse AppProtocol::serve_bundle_file(Path const& folder, std::string_view relative_path) const
{
    for (auto const& candidate : asset_path_candidates(relative_path)) {
        Path const file = folder / candidate;
        std::error_code ignored;
        if (!std::filesystem::is_regular_file(file, ignored))
            continue;
        auto content = read_whole_file(file);
        if (!content)
            return not_found_response(content.error().text());
        return found_response(media_type_of_file(candidate), *std::move(content));
    }
    return not_found_response(fmt::format("cached asset /{} not found", relative_path));
}

AppResponse AppProtocol::serve_embedded_asset(std::string_view relative_path) const
{
    for (auto const& candidate : asset_path_candidates(relative_path)) {
        auto asset = built_in_.resolve("/" + candidate);
        if (asset)
            return found_response(asset->media_type, std::move(asset->content));
        if (!asset.error().is(Cause::NotFound))
            return empty_response(500);
    }
    return not_found_response(fmt::format("embedded asset /{} not found", relative_path));
}

AppResponse AppProtocol::not_found_response(std::string_view message) const
{
    log_("[web-bundle] 404: {}", message);
    return { 404, { { "Content-Type", "text/plain" } }, fmt::format("not found: {}", message) };
}

} // namespace zelvik
