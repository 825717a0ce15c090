// The text of a generation. Of a very long one, such as the output of a coding tool that works for hours, only the
// beginning and the end are kept.
#pragma once

#include <string>
#include <string_view>

namespace zelvik::generation {

class KeptText {
public:
    static constexpr std::size_t partLimit = 2 << 20; // bytes of the beginning, and of the end

    void add(std::string_view text);

    // With a note where something is missing.
    std::string text() const;
    bool empty() const { return beginning_.empty(); }

private:
    std::string beginning_;
    std::string end_; // up to twice the limit, so that it is not moved for every piece
    bool isFull_ = false;
    std::size_t dropped_ = 0; // bytes between the two
};

} // namespace zelvik::generation
