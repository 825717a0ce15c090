#include "lib/documents/markdown_buffer.h"

#include "base/text.h"

#include <algorithm>
#include <utility>

namespace zelvik {

void MarkdownBuffer::write(std::string_view text)
{
    while (!text.empty()) {
        levels_.back().isEmpty = false;
        if (text.front() == '\n') {
            ++levels_.back().lineFeeds;
            text.remove_prefix(1);
            continue;
        }
        writeLineFeeds();
        auto const line = text.substr(0, text.find('\n'));
        if (levels_.back().cells > 0)
            writeInCell(line);
        else
            sb_ += line;
        text.remove_prefix(line.size());
    }
}

std::size_t MarkdownBuffer::takeFromBudget(std::string_view mark, std::size_t times)
{
    times = std::min(times, budget_ / mark.size());
    budget_ -= times * mark.size();
    return times;
}

void MarkdownBuffer::writeRepeated(std::string_view mark, std::size_t times)
{
    for (times = takeFromBudget(mark, times); times > 0; --times)
        write(mark);
}

void MarkdownBuffer::repeat(std::string_view mark, std::size_t times)
{
    for (times = takeFromBudget(mark, times); times > 0; --times)
        sb_ += mark;
}

// Line feeds are deferred until more text follows, so those at the end of a quote, cell or page are dropped.
void MarkdownBuffer::writeLineFeeds()
{
    auto const& level = levels_.back();
    auto count = std::exchange(levels_.back().lineFeeds, 0);
    if (level.quotes == 0)
        count = std::min(count, 2u);
    for (; count > 0; --count) {
        if (level.cells > 0)
            writeInCell(" ");
        else
            sb_ += '\n';
        repeat("> ", level.quotes);
    }
}

void MarkdownBuffer::writeInCell(std::string_view text)
{
    auto const& level = levels_.back();
    if (sb_.size() == level.start) {
        auto const trimmed = text::trim(text);
        text.remove_prefix(trimmed.empty() ? text.size() : static_cast<std::size_t>(trimmed.data() - text.data()));
    }
    for (char const c : text) {
        if (c == ' ' && sb_.ends_with(' '))
            continue;
        if (c == '|') // each enclosing table removes one backslash
            repeat("\\", level.cells);
        sb_ += c;
    }
}

void MarkdownBuffer::writeBlockBoundary()
{
    auto& level = levels_.back();
    if (!level.isEmpty)
        level.lineFeeds = std::max(level.lineFeeds, 2u);
}

void MarkdownBuffer::endLine()
{
    if (levels_.back().lineFeeds == 0)
        write("\n");
}

void MarkdownBuffer::openQuote()
{
    writeBlockBoundary();
    writeLineFeeds();
    repeat("> ", 1);
    levels_.back().isEmpty = false;
    auto const& outer = levels_.back();
    levels_.push_back({ .start = outer.start, .quotes = outer.quotes + 1, .cells = outer.cells });
}

void MarkdownBuffer::closeQuote()
{
    levels_.pop_back();
    levels_.back().lineFeeds = 2;
}

void MarkdownBuffer::openCell()
{
    levels_.push_back({ .start = sb_.size(), .cells = levels_.back().cells + 1 });
}

void MarkdownBuffer::closeCell()
{
    auto const start = levels_.back().start;
    sb_.resize(start + text::trim(std::string_view(sb_).substr(start)).size());
    levels_.pop_back();
}

std::string MarkdownBuffer::take()
{
    auto const trimmed = text::trim(sb_);
    auto const start = static_cast<std::size_t>(trimmed.data() - sb_.data());
    sb_.resize(start + trimmed.size());
    sb_.erase(0, start);
    sb_ += '\n';
    return text::toValidUtf8(std::move(sb_));
}

} // namespace zelvik
