// Names that come from outside and are about to become paths below a folder: entries of archives, paths of requests,
// references in pages. They are read as Windows reads them on every system, so that a bundle means the same everywhere:
// "/" and "\" both separate, and "C:" at the front is a drive.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace zelvik {

// The name with "/" between its parts, without "." and doubled separators. Nothing when it begins with a root, a drive
// or a share, or holds a "..".
std::optional<std::string> plain_name(std::string_view);

// The same, but a ".." takes the part before it away. Nothing when one has no part to take.
std::optional<std::string> enclosed_name(std::string_view);

// Behind the last dot of the name's last part; a dot at its front begins no extension.
std::optional<std::string_view> extension_of(std::string_view name);

} // namespace zelvik
