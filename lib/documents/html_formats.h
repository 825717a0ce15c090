// The list of active formatting elements, such as `b` and `a`. One that is opened in a paragraph is reopened in the
// following ones, until its end tag.
#pragma once

#include "lib/documents/html_tags.h"

#include <string_view>
#include <vector>

namespace zelvik::html {

struct Format {
    std::uint32_t node = 0; // 0 is a marker: the start of a cell or object, which outer formatting does not enter
    Tag tag = Tag::Other;
    std::string_view source; // the start tag
};

class Formats {
public:
    using Index = std::size_t;

    void add(Format const&);
    void insert(Index before, Format const& format) { list_.insert(list_.begin() + std::ptrdiff_t(before), format); }
    void remove(Index index) { list_.erase(list_.begin() + std::ptrdiff_t(index)); }

    void pushMarker() { list_.emplace_back(); }
    void clearToLastMarker();

    Format& operator[](Index index) { return list_[index]; }
    Index size() const { return list_.size(); }

    // The last match after the last marker; size() if there is none.
    Index find(Tag tag) const
    {
        return findLast([tag](Format const& format) { return format.tag == tag; });
    }
    Index findNode(std::uint32_t node) const
    {
        return findLast([node](Format const& format) { return format.node == node; });
    }

private:
    template <class Matches>
    Index findLast(Matches matches) const
    {
        for (auto i = list_.size(); i > 0 && list_[i - 1].node != 0; --i) {
            if (matches(list_[i - 1]))
                return i - 1;
        }
        return list_.size();
    }

    std::vector<Format> list_;
};

} // namespace zelvik::html
