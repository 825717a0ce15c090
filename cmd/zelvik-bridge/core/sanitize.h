// Takes out of a text what must not leave this computer or stay in a log: secrets, and where things lie on its disks.
#pragma once

#include <string>
#include <string_view>

namespace zelvik {

// For error texts, before they are logged or answered. At most 1000 bytes, then "...".
std::string sanitizeManagedDiagnostic(std::string_view text);

// "OPENAI_API_KEY=…", "access_token: …", "password = …": the name stays, with "=[redacted]" behind it.
void redactSecrets(std::string& text);

// Absolute paths, of Windows and of Unix, become "local path".
void hideLocalPaths(std::string& text);

} // namespace zelvik
