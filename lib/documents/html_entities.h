// Text as a page's source spells it: with character references like "&amp;" and any kind of line end.
#pragma once

#include <string>
#include <string_view>

namespace zelvik::html {

enum class Decoding {
    Text,
    Attribute,
    Raw, // character references mean nothing, as in a script
};

void appendDecoded(std::string& out, std::string_view source, Decoding);

} // namespace zelvik::html
