// The manifest of a web-UI bundle: its version, the URL and digest of its archive, and its requirements on the shell.
#pragma once

#include "base/json.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik {

inline constexpr std::uint32_t SHELL_PROTOCOL_MINIMUM = 2;
inline constexpr std::uint32_t SHELL_PROTOCOL_MAXIMUM = 2;
inline constexpr std::uint32_t BUNDLE_MANIFEST_SCHEMA = 2;

// The capabilities of this shell. A bundle lists those that it requires.
inline constexpr std::string_view NATIVE_CAPABILITIES[] = {
    "desktop.auth-handoff.v1",
    "desktop.bridge-bootstrap.v1",
    "desktop.bridge-resource.v1",
    "desktop.local-loop.v1",
    "desktop.open-diagnostics-folder.v1",
    "desktop.os-notifications.v1",
    "desktop.path-picker.v1",
    "desktop.path-picker.v2",
    "desktop.pdf-save.v1",
    "desktop.runtime-info.v1",
    "desktop.video-studio.v1",
    "desktop.web-bundle.v2",
};

struct BundleRequirements {
    std::string minimumShellVersion;
    std::uint32_t minimumShellProtocol = 0;
    std::uint32_t maximumShellProtocol = 0;
    std::vector<std::string> requiredNativeCapabilities;

    static constexpr auto fields
        = json::fields(json::field("minimumShellVersion", &BundleRequirements::minimumShellVersion),
            json::field("minimumShellProtocol", &BundleRequirements::minimumShellProtocol),
            json::field("maximumShellProtocol", &BundleRequirements::maximumShellProtocol),
            json::field("requiredNativeCapabilities", &BundleRequirements::requiredNativeCapabilities));
};

struct BundleManifest {
    std::uint32_t schemaVersion = 0;
    std::string version; // also the name of its folder in the cache
    std::string url;
    std::string released;
    std::string sourceRevision;
    std::string sha256; // of the archive
    std::uint64_t sizeBytes = 0;
    BundleRequirements requirements;

    static constexpr auto fields = json::fields(json::field("schemaVersion", &BundleManifest::schemaVersion),
        json::field("version", &BundleManifest::version), json::field("url", &BundleManifest::url),
        json::field("released", &BundleManifest::released),
        json::field("sourceRevision", &BundleManifest::sourceRevision), json::field("sha256", &BundleManifest::sha256),
        json::field("sizeBytes", &BundleManifest::sizeBytes),
        json::field("requirements", &BundleManifest::requirements));
};

// Stricter than json::decode: keys are case-sensitive and unique, and only the capability list is optional.
Result<BundleManifest> parse_bundle_manifest(std::string_view json);

// The form that is stored with a cached bundle.
std::string write_bundle_manifest(BundleManifest const&);

// Checks that the manifest is valid and compatible with this shell. Reports the first problem.
Result<> validate_bundle_manifest(BundleManifest const&, std::string_view shell_version);

} // namespace zelvik
