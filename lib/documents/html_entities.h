// Decodes character references such as "&amp;" and normalises line endings.
#pragma once

#include <string>
#include <string_view>

namespace zelvik::html {

enum class Decoding {
    Text,
    Attribute,
    Raw, // character references are not decoded, as in a script
};

void appendDecoded(std::string& out, std::string_view source, Decoding);

} // namespace zelvik::html
