#include "base/line_splitter.h"

namespace zelvik {

LineSplitter::LineSplitter(std::function<void(std::string_view)> onLine, std::function<void()> onTooLong)
    : onLine_(std::move(onLine))
    , onTooLong_(std::move(onTooLong))
{
}

void LineSplitter::add(std::string_view bytes)
{
    for (auto end = bytes.find('\n'); end != std::string_view::npos; end = bytes.find('\n')) {
        std::string_view line = bytes.substr(0, end);
        if (accepts(line))
            deliver(partial_.empty() ? line : partial_ += line);
        partial_.clear();
        skipping_ = false;
        bytes.remove_prefix(end + 1);
    }
    if (accepts(bytes))
        partial_ += bytes;
}

void LineSplitter::finish()
{
    if (!partial_.empty())
        deliver(partial_);
}

// Whether the current line is still within the limit with these bytes added. Reports each long line once.
bool LineSplitter::accepts(std::string_view bytes)
{
    constexpr std::size_t limit = 1 << 20; // including the line feed
    if (!skipping_ && partial_.size() + bytes.size() >= limit) {
        skipping_ = true;
        partial_.clear();
        onTooLong_();
    }
    return !skipping_;
}

void LineSplitter::deliver(std::string_view line)
{
    if (line.ends_with('\r'))
        line.remove_suffix(1);
    onLine_(line);
}

} // namespace zelvik
