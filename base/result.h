// Failures are values. A function that can fail returns Result<T>; TRY hands a failure up; no exception leaves a
// thread, a request or a task.
#pragma once

#include <expected>
#include <fmt/core.h>
#include <string>
#include <string_view>
#include <utility>

namespace zelvik {

// What a caller may want to tell apart. It stays readable however many contexts are put in front of the text.
enum class Cause {
    Other,
    NotFound,
    AlreadyExists,
    Cancelled,
    DeadlinePassed,
    Closed,     // the thing was shut for good: a queue, a file, a database, a connection
    HttpStatus, // code() is the status
    System,     // code() is the operating system's error number
    Database,   // code() is the database's result code
    Syntax,     // the input is not well formed
};

class Error {
public:
    explicit Error(std::string text, Cause cause = Cause::Other, int code = 0)
        : text_(std::move(text))
        , cause_(cause)
        , code_(code)
    {
    }

    std::string const& text() const { return text_; }
    Cause cause() const { return cause_; }
    int code() const { return code_; }
    bool is(Cause cause) const { return cause_ == cause; }

    // The same failure, told with what was being done: "open db: " in front of the text.
    Error within(std::string_view operation) const
    {
        return Error(fmt::format("{}: {}", operation, text_), cause_, code_);
    }

private:
    std::string text_;
    Cause cause_;
    int code_;
};

template <class T = void>
using Result = std::expected<T, Error>;

template <class... Arguments>
std::unexpected<Error> fail(fmt::format_string<Arguments...> format, Arguments&&... arguments)
{
    return std::unexpected(Error(fmt::format(format, std::forward<Arguments>(arguments)...)));
}

inline std::unexpected<Error> fail(Error error)
{
    return std::unexpected(std::move(error));
}

// Puts a context in front of a failure and leaves a success alone: TRY(within("open db", OpenDB(path))).
template <class T>
Result<T> within(std::string_view operation, Result<T> result)
{
    if (!result)
        return fail(result.error().within(operation));
    return result;
}

namespace detail {
template <class T>
T take(Result<T>&& result)
{
    if constexpr (!std::is_void_v<T>)
        return *std::move(result);
}
}

} // namespace zelvik

// The value of a Result, or a return from the calling function with its failure.
#define TRY(...)                                                                                                       \
    ({                                                                                                                 \
        auto try_result_ = (__VA_ARGS__);                                                                              \
        if (!try_result_) [[unlikely]]                                                                                 \
            return std::unexpected(std::move(try_result_).error());                                                    \
        ::zelvik::detail::take(std::move(try_result_));                                                                \
    })
