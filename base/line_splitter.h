// Splits a stream of bytes into lines.
#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace zelvik {

class LineSplitter {
public:
    // onLine gets every line without its line break. A line over 1 MiB is skipped and reported once, to onTooLong.
    LineSplitter(std::function<void(std::string_view)> onLine, std::function<void()> onTooLong);

    void add(std::string_view bytes);
    void finish(); // the last line may lack its line break

private:
    bool accepts(std::string_view bytes);
    void deliver(std::string_view line);

    std::function<void(std::string_view)> onLine_;
    std::function<void()> onTooLong_;
    std::string partial_;
    bool skipping_ = false; // the current line is too long
};

} // namespace zelvik
