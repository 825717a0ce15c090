// Where this build finds the service. Each is a setting of the build, named in this folder's CMakeLists.txt; the
// defaults lie under a domain that nobody can own, so a build that doesn't set them asks nobody.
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

} // namespace zelvik
