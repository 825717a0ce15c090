// Recognises the type of a file by its first bytes.
#pragma once

#include <string_view>

namespace zelvik {

// As the WHATWG MIME Sniffing Standard does for content of an unknown type: the first 512 bytes decide. Text without a
// known signature is "text/plain", anything else "application/octet-stream".
std::string_view sniffMediaType(std::string_view content);

} // namespace zelvik
