// Answers the requests of the scheme zelvik-app: every page, script and image that the shell's windows load.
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

    std::string_view header(std::string_view name) const; // exactly so written; empty when there is none
};

// The paths to try for a request, best first: a path without an extension is a route of the pages, answered by its own
// index.html or by the nearest one above it. None for a path that could leave its folder.
std::vector<std::string> asset_path_candidates(std::string_view relative_path);

class AppProtocol {
public:
    AppProtocol(WebBundles&, AssetTable const& built_in, Log&);

    // Takes the path of the request's address, with its percent-escapes as they came. Safe from every thread.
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
