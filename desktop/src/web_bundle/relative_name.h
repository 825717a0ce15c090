// Validates untrusted relative paths: archive entries, request paths and references in pages. Windows rules apply on
// every system, so that a bundle behaves the same everywhere: "/" and "\" are both separators, and a leading "C:" is a
// drive.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace zelvik {

// Normalises to "/" separators, without "." or empty segments. Returns nullopt if the name starts with a root, a drive
// or a share, or contains "..".
std::optional<std::string> normalize_name(std::string_view);

// Like normalize_name(), but resolves "..". Returns nullopt if that would leave the folder.
std::optional<std::string> resolve_name_within(std::string_view);

// The extension of the last segment, without the dot. A leading dot doesn't start an extension.
std::optional<std::string_view> extension_of(std::string_view name);

} // namespace zelvik
