#include "generation/kept_text.h"

#include "base/text.h"

#include <algorithm>
#include <fmt/core.h>

namespace zelvik::generation {

namespace {

// Where the last bytes of the text begin, or a little earlier if that would split a character.
std::size_t startOfEnd(std::string_view text, std::size_t bytes)
{
    return text::firstBytes(text, text.size() - std::min(text.size(), bytes)).size();
}

} // namespace

void KeptText::add(std::string_view text)
{
    if (!isFull_) {
        auto const fitting = text::firstBytes(text, partLimit - beginning_.size());
        beginning_ += fitting;
        text.remove_prefix(fitting.size());
        isFull_ = !text.empty();
    }
    end_ += text;
    if (end_.size() > 2 * partLimit) {
        auto const start = startOfEnd(end_, partLimit);
        end_.erase(0, start);
        dropped_ += start;
    }
}

std::string KeptText::text() const
{
    auto const start = startOfEnd(end_, partLimit);
    auto const dropped = dropped_ + start;
    auto const note
        = dropped ? fmt::format("\n\n[{} KiB of the output were not kept]\n\n", (dropped + 1023) >> 10) : "";
    return beginning_ + note + end_.substr(start);
}

} // namespace zelvik::generation
