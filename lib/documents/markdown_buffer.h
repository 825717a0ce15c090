// An output buffer for Markdown. Quotes prefix each line, and table cells keep their text on one line. Both are applied
// while writing, not when the quote or cell ends, so that the time stays linear in the output however deep they nest.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik {

class MarkdownBuffer {
public:
    // The budget limits the bytes that grow with nesting: indentation, quote marks and escapes. Once it is used up they
    // are omitted, and only the text is written.
    explicit MarkdownBuffer(std::size_t budget)
        : budget_(budget)
    {
    }

    void write(std::string_view text);
    void writeRepeated(std::string_view mark, std::size_t times);
    void writeBlockBoundary(); // an empty line, except at the start
    void endLine();            // a line feed, unless the text already ends with one

    // Inside a quote or cell the buffer behaves as if it were empty.
    void openQuote();
    void closeQuote();
    void openCell();
    void closeCell();

    // Trimmed, with one line feed at its end.
    std::string take();

private:
    struct Level {
        std::size_t start = 0;       // of the cell around this text
        std::uint32_t lineFeeds = 0; // at the end, not written yet
        std::uint32_t quotes = 0;    // around this text, up to the cell
        std::uint32_t cells = 0;
        bool isEmpty = true;
    };

    std::size_t takeFromBudget(std::string_view mark, std::size_t times);
    void repeat(std::string_view mark, std::size_t times);
    void writeLineFeeds();
    void writeInCell(std::string_view text);

    std::string sb_;
    std::vector<Level> levels_ = { {} };
    std::size_t budget_;
};

} // namespace zelvik
