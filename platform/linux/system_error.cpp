#include "platform/linux/system_error.h"

#include <cstring>

namespace zelvik {

static Cause causeOf(int number)
{
    switch (number) {
    case ENOENT:
        return Cause::NotFound;
    case EEXIST:
        return Cause::AlreadyExists;
    case EPIPE:
        return Cause::Closed;
    default:
        return Cause::System;
    }
}

Error systemError(int number)
{
    char const* const description = strerrordesc_np(number);
    std::string text = description ? description : fmt::format("system error {}", number);
    // Lowercase the first letter, except in abbreviations such as "RPC" and "NFS".
    if (text.size() > 1 && text[0] >= 'A' && text[0] <= 'Z' && !(text[1] >= 'A' && text[1] <= 'Z'))
        text[0] += 'a' - 'A';
    return Error(std::move(text), causeOf(number), number);
}

} // namespace zelvik
