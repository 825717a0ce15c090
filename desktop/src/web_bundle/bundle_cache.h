// The cache of web-UI bundles on disk: one folder per version, and two markers that name the active version and the
// one before it.
#pragma once

#include "platform/files.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik {

class Log;

inline constexpr std::string_view BUNDLE_METADATA_FILE = ".zelvik-bundle-manifest.json";

// The version that the marker "active" or "previous" names; a marker that can't be read names none.
std::optional<std::string> read_bundle_marker(Path const& cache, std::string_view marker);
Result<> write_bundle_marker(Path const& cache, std::string_view marker, std::string_view version);

// Whether a folder holds a whole site: a root index.html, and every "_nuxt/" file that it refers to.
Result<> validate_extracted_bundle(Path const& folder);

// Whether a cached version is whole and still suits this shell.
Result<> validate_cached_bundle(Path const& cache, std::string_view version, std::string_view shell_version);

// The version to use: the active one, else the previous one, else none. A marker whose version is no longer usable is
// removed, and the previous version takes the active one's place.
std::optional<std::string> resolve_cached_bundle(Path const& cache, std::string_view shell_version, Log&);

// Removes the folders of all versions but the spared ones.
void remove_old_bundles(Path const& cache, std::vector<std::string> const& spared, Log&);

} // namespace zelvik
