#include "lib/documents/html_formats.h"

namespace zelvik::html {

// Pages that open formats without an end would have more and more of them in each paragraph.
void Formats::add(Format const& format)
{
    constexpr std::size_t mostAlike = 3;
    constexpr std::size_t most = 64;
    std::size_t alike = 0;
    Index firstAlike = 0;
    auto first = list_.size();
    for (; first > 0 && list_[first - 1].node != 0; --first) {
        if (list_[first - 1].source == format.source) {
            firstAlike = first - 1;
            ++alike;
        }
    }
    if (alike == mostAlike)
        remove(firstAlike);
    else if (list_.size() - first == most)
        remove(first);
    list_.push_back(format);
}

void Formats::leaveCell()
{
    while (!list_.empty() && list_.back().node != 0)
        list_.pop_back();
    if (!list_.empty())
        list_.pop_back();
}

} // namespace zelvik::html
