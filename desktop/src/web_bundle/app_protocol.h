// Serves the zelvik-app scheme: every page, script and image that the shell's windows load.
#pragma once

#include "platform/files.h"
#include "web_bundle/asset_table.h"

#include <string>
#include <utility>
#include <vector>

namespace zelvik {

class Log;
class WebBundles;

struct AppResponse {
    int status = 200;
    std::vector<std::pair<std::string_view, std::string_view>> headers;
    std::string body;

    std::string_view header(std::string_view name) const; // case-sensitive; empty if missing
};

// The paths to try for a request, in order. A path without an extension is a page route and is served by the nearest
// index.html at or above it. Empty for a path that could escape the folder.
std::vector<std::string> asset_path_candidates(std::string_view relative_path);

class AppProtocol {
public:
    AppProtocol(WebBundles&, AssetTable const& built_in, Log&);

    // Takes the URL's path, still percent-encoded. Thread-safe.
    AppResponse handle_app_protocol(std::string_view request_path);

private:
    AppResponse serve_bundle_file(Path const& folder, std::string_view relative_path) const;
    AppResponse serve_embedded_asset(std::string_view relative_path) const;
    AppResponse not_found_response(std::string_view message) const;

    WebBundles& bundles_;
    AssetTable const& built_in_;
    Log& log_;
};

} // namespace zelvik
