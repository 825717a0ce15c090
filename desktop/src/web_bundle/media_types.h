// Determines the Content-Type of cached files and of built-in assets.
#pragma once

#include <string_view>

namespace zelvik {

// For files on disk: by extension, case-insensitive.
std::string_view media_type_of_file(std::string_view name);

// For built-in assets: by content sniffing, otherwise by the requested name, which may differ from the name of the
// asset that is served.
std::string_view media_type_of_asset(std::string_view requested_name, std::string_view content);

} // namespace zelvik
