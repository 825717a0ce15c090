#include "lib/documents/html_formats.h"

namespace zelvik::html {

// The list is bounded, or unclosed elements would pile up and be reopened in every paragraph.
void Formats::add(Format const& format)
{
    constexpr std::size_t maxIdentical = 3;
    constexpr std::size_t maxEntries = 64;
    std::size_t identical = 0;
    Index firstIdentical = 0;
    auto first = list_.size();
    for (; first > 0 && list_[first - 1].node != 0; --first) {
        if (list_[first - 1].source == format.source) {
            firstIdentical = first - 1;
            ++identical;
        }
    }
    if (identical == maxIdentical)
        remove(firstIdentical);
    else if (list_.size() - first == maxEntries)
        remove(first);
    list_.push_back(format);
}

void Formats::clearToLastMarker()
{
    while (!list_.empty() && list_.back().node != 0)
        list_.pop_back();
    if (!list_.empty())
        list_.pop_back();
}

} // namespace zelvik::html
