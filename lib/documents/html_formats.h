// Formats like `b` and `a`. A page may open one in a paragraph and close it three paragraphs on: until its own end tag
// it comes back in whatever begins.
#pragma once

#include "lib/documents/html_tags.h"

#include <string_view>
#include <vector>

namespace zelvik::html {

struct Format {
    std::uint32_t node = 0; // 0 marks the start of a cell or an object, which formats from outside don't enter
    Tag tag = Tag::Other;
    std::string_view source; // the start tag
};

class Formats {
public:
    using Index = std::size_t;

    void add(Format const&);
    void insert(Index before, Format const& format) { list_.insert(list_.begin() + std::ptrdiff_t(before), format); }
    void remove(Index index) { list_.erase(list_.begin() + std::ptrdiff_t(index)); }

    void enterCell() { list_.emplace_back(); }
    void leaveCell();

    Format& operator[](Index index) { return list_[index]; }
    Index size() const { return list_.size(); }

    // The latest one of this cell; size() when there is none.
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
