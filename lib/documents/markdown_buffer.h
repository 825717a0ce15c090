// Markdown while it is written. Quotes put their marks in front of each line, and cells keep their text on one line;
// both happen at once and not when the quote or the cell ends, so that a page which nests thousands of them costs no
// more than what comes out.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik {

class MarkdownBuffer {
public:
    // The allowance is for what nesting multiplies: indentation, quote marks, escapes. When it is used up they are left
    // out, and the text stays.
    explicit MarkdownBuffer(std::size_t allowance)
        : allowance_(allowance)
    {
    }

    void write(std::string_view text);
    void writeRepeated(std::string_view mark, std::size_t times);
    void writeBlockBoundary(); // an empty line, except at the start
    void endLine();            // a line feed where none stands yet

    // Inside, it looks like a new and empty buffer.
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

    std::size_t allowed(std::string_view mark, std::size_t times);
    void repeat(std::string_view mark, std::size_t times);
    void writeLineFeeds();
    void writeInCell(std::string_view text);

    std::string sb_;
    std::vector<Level> levels_ = { {} };
    std::size_t allowance_;
};

} // namespace zelvik
