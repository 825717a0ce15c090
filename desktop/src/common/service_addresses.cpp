#include "common/service_addresses.h"

namespace zelvik {

constinit std::string_view const TRUSTED_BUNDLE_HOST = ZELVIK_WEB_BUNDLE_HOST;
constinit std::string_view const BUNDLE_MANIFEST_URL
    = "https://" ZELVIK_WEB_BUNDLE_HOST "/desktop-bundle/v2/manifest.json";
constinit std::string_view const UPDATE_ENDPOINT = "https://" ZELVIK_UPDATE_HOST "/desktop/latest/updater.json";
constinit std::string_view const UPDATE_PUBLIC_KEY = ZELVIK_UPDATE_PUBLIC_KEY;
constinit bool const HAS_UPDATE_SERVICE = !std::string_view(ZELVIK_UPDATE_HOST).ends_with(".example");

} // namespace zelvik
