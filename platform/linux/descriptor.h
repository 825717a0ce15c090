// Owns a file descriptor.
#pragma once

#include <unistd.h>
#include <utility>

namespace zelvik {

// Has one owner at a time: it can be moved but not copied, and -1 means empty.
class Descriptor {
public:
    Descriptor() = default;
    explicit Descriptor(int number)
        : number_(number)
    {
    }
    Descriptor(Descriptor&& other) noexcept
        : number_(std::exchange(other.number_, -1))
    {
    }
    // Closes the old descriptor at once: if this holds 5 and the other 7, this ends with 7, and 5
    // is closed through the other, which is left empty.
    Descriptor& operator=(Descriptor&& other) noexcept
    {
        std::swap(number_, other.number_);
        other.close();
        return *this;
    }
    ~Descriptor() { close(); }

    void close()
    {
        if (int const number = release(); number >= 0)
            ::close(number);
    }

    explicit operator bool() const { return number_ >= 0; }
    int number() const { return number_; }
    int release() { return std::exchange(number_, -1); } // the caller takes ownership

private:
    int number_ = -1;
};

} // namespace zelvik
