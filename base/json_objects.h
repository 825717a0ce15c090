// Cuts a stream of JSON objects, as a program writes them to a pipe, into the texts of the single objects.
#pragma once

#include "base/result.h"

#include <functional>
#include <string>
#include <string_view>

namespace zelvik::json {

class ObjectSplitter {
public:
    // An object may take this many bytes.
    explicit ObjectSplitter(std::size_t limit = 64 << 20)
        : limit_(limit)
    {
    }

    // Calls onObject for each object that these bytes complete; white space around it and line breaks inside it don't
    // matter. Its text ends where the object does but may still be invalid JSON. Fails when something else than an
    // object follows, when an object is too large, or when onObject fails; the rest of the stream is then lost.
    Result<> add(std::string_view bytes, std::function<Result<>(std::string_view)> const& onObject);

private:
    // The number of bytes up to the end of the object, or all of them when it doesn't end here.
    std::size_t scan(std::string_view bytes);

    std::size_t const limit_;
    std::string partial_; // the start of the current object
    int depth_ = 0;       // of nested objects and lists
    bool inText_ = false;
    bool escaped_ = false; // the last byte was a backslash in a text
};

} // namespace zelvik::json
