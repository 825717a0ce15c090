// The service's URLs, set at build time in this folder's CMakeLists.txt. The defaults are under the reserved .example
// domain, so an unconfigured build reaches no server.
#pragma once

#include <string_view>

namespace zelvik {

// Web-UI bundles: the manifest, and the one host and path that archives may come from.
extern std::string_view const TRUSTED_BUNDLE_HOST;
inline constexpr std::string_view TRUSTED_BUNDLE_PATH = "/desktop-bundle/v2/";
extern std::string_view const BUNDLE_MANIFEST_URL;

// Updates of the shell itself.
extern std::string_view const UPDATE_ENDPOINT;
extern std::string_view const UPDATE_PUBLIC_KEY; // a minisign public-key file in base64

// False for an unconfigured build. The checks run all the same and fail.
extern bool const HAS_UPDATE_SERVICE;

} // namespace zelvik
