// Reads a stream of server-sent events that arrives in pieces of any size.
#pragma once

#include "base/result.h"

#include <functional>
#include <string>
#include <string_view>

namespace zelvik::http {

// Reports each "data:" line on its own, as soon as it is complete: the servers that Zelvik talks to send one JSON value
// per line. Event names, ids and comments are skipped. An error from a callback is returned by feed() or finish().
class EventStreamReader {
public:
    struct Callbacks {
        std::function<Result<>(std::string_view data)> onData = {}; // trimmed; may be empty
        std::function<Result<>()> onEventEnd = {};                  // at the blank line after one or more data lines
        std::function<Result<>(std::string_view line)> onOtherLine = {}; // otherwise skipped
    };

    enum class LongLines { Fail, Skip };

    // What to do with a line of more than lineLimit bytes. A skipped one is never held in memory.
    EventStreamReader(std::size_t lineLimit, Callbacks callbacks, LongLines longLines = LongLines::Fail)
        : lineLimit_(lineLimit)
        , callbacks_(std::move(callbacks))
        , longLines_(longLines)
    {
    }

    Result<> feed(std::string_view piece);

    // At the end of the stream: reads a last line that has no line break.
    Result<> finish();

private:
    Result<> readLine(std::string_view);

    std::size_t const lineLimit_;
    Callbacks const callbacks_;
    LongLines const longLines_;
    std::string partialLine_;
    bool skipsLine_ = false;
    bool eventHasData_ = false;
};

} // namespace zelvik::http
