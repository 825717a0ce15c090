// Removes secrets and local paths from text that is logged or leaves this computer.
#pragma once

#include <string>
#include <string_view>

namespace zelvik {

// For error messages that are logged or returned. Truncates to 1000 bytes plus "...".
std::string sanitizeManagedDiagnostic(std::string_view text);

} // namespace zelvik
