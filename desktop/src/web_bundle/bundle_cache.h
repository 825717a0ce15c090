// The on-disk cache of web-UI bundles: one folder per version, and two marker files that name the active and the
// previous version.
#pragma once

#include "platform/files.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik {

class Log;

inline constexpr std::string_view BUNDLE_METADATA_FILE = ".zelvik-bundle-manifest.json";

// The version in the marker "active" or "previous"; nullopt if it can't be read.
std::optional<std::string> read_bundle_marker(Path const& cache, std::string_view marker);
Result<> write_bundle_marker(Path const& cache, std::string_view marker, std::string_view version);

// Checks that the folder has a root index.html and every "_nuxt/" file that it refers to.
Result<> validate_extracted_bundle(Path const& folder);

// Checks that a cached version is complete and compatible with this shell.
Result<> validate_cached_bundle(Path const& cache, std::string_view version, std::string_view shell_version);

// The active version if it is valid, otherwise the previous one, which then becomes active. Removes the markers of
// invalid versions.
std::optional<std::string> resolve_cached_bundle(Path const& cache, std::string_view shell_version, Log&);

// Removes all version folders except those in `keep`.
void remove_old_bundles(Path const& cache, std::vector<std::string> const& keep, Log&);

} // namespace zelvik
