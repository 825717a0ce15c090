#include "net/event_stream.h"

#include "base/text.h"

namespace zelvik::http {

Result<> EventStreamReader::feed(std::string_view piece)
{
    while (!piece.empty()) {
        auto const end = piece.find('\n');
        auto const line = piece.substr(0, end);
        if (partialLine_.size() + line.size() > lineLimit_) {
            if (longLines_ == LongLines::Fail)
                return fail("a line of the event stream is longer than {} bytes", lineLimit_);
            skipsLine_ = true;
        }
        if (skipsLine_)
            partialLine_ = {};
        else if (end == std::string_view::npos)
            partialLine_ += line;
        if (end == std::string_view::npos)
            break;
        piece.remove_prefix(end + 1);
        if (std::exchange(skipsLine_, false))
            continue;
        if (partialLine_.empty())
            TRY(readLine(line));
        else
            TRY(readLine(std::exchange(partialLine_, {}).append(line)));
    }
    return {};
}

Result<> EventStreamReader::finish()
{
    if (partialLine_.empty())
        return {};
    return readLine(std::exchange(partialLine_, {}));
}

Result<> EventStreamReader::readLine(std::string_view line)
{
    constexpr std::string_view dataPrefix = "data:";
    line = text::trim(line);
    if (line.starts_with(dataPrefix)) {
        eventHasData_ = true;
        if (callbacks_.onData)
            return callbacks_.onData(text::trim(line.substr(dataPrefix.size())));
    } else if (line.empty()) {
        if (std::exchange(eventHasData_, false) && callbacks_.onEventEnd)
            return callbacks_.onEventEnd();
    } else if (callbacks_.onOtherLine) {
        return callbacks_.onOtherLine(line);
    }
    return {};
}

} // namespace zelvik::http
