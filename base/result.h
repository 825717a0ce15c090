// Errors as values. A function that can fail returns Result<T>, and TRY propagates the error. No exception may escape a
// thread, a request or a task.
#pragma once

#include <any>
#include <expected>
#include <fmt/core.h>
#include <string>
#include <string_view>
#include <utility>

namespace zelvik {

// The general categories of errors that callers distinguish. within() preserves the cause.
enum class Cause {
    Other,
    NotFound,
    AlreadyExists,
    Cancelled,
    DeadlineExceeded,
    Closed,     // a queue, file, database or connection is permanently closed
    HttpStatus, // code() is the status
    System,     // code() is the operating system's error number
    Database,   // code() is the database's result code
    Syntax,     // the input is not well formed
};

// An error that one feature defines and its callers test for, so that nobody matches on message text. Kinds are
// compared by address, so define each once:
//
//     inline constexpr ErrorKind errModelNotFound { "model not found" };
//     return fail(errModelNotFound);                                     // with the kind's own message
//     return fail(Error(fmt::format("no model {}", id), errModelNotFound)); // with another one
//     if (error.is(errModelNotFound)) …
class ErrorKind {
public:
    constexpr explicit ErrorKind(std::string_view message)
        : message_(message)
    {
    }
    ErrorKind(ErrorKind const&) = delete;

    constexpr std::string_view message() const { return message_; }

private:
    std::string_view message_;
};

class Error {
public:
    explicit Error(std::string text, Cause cause = Cause::Other, int code = 0)
        : text_(std::move(text))
        , cause_(cause)
        , code_(code)
    {
    }

    Error(std::string text, ErrorKind const& kind, int code = 0)
        : text_(std::move(text))
        , kind_(&kind)
        , code_(code)
    {
    }

    std::string const& text() const { return text_; }
    Cause cause() const { return cause_; }
    int code() const { return code_; }
    bool is(Cause cause) const { return cause_ == cause; }
    bool is(ErrorKind const& kind) const { return kind_ == &kind; }

    // The same error with the operation prepended to its message: "open db: …". Cause, kind and code are kept.
    Error within(std::string_view operation) const
    {
        Error wrapped = *this;
        wrapped.text_ = fmt::format("{}: {}", operation, text_);
        return wrapped;
    }

    // The same error with a record for callers that need more than its text. The record survives within().
    template <class Detail>
    Error withDetail(Detail detail) const
    {
        Error detailed = *this;
        detailed.detail_ = std::move(detail);
        return detailed;
    }

    template <class Detail>
    Detail const* detail() const // null unless the error carries a record of this type
    {
        return std::any_cast<Detail>(&detail_);
    }

private:
    std::string text_;
    Cause cause_ = Cause::Other;
    ErrorKind const* kind_ = nullptr;
    int code_;
    std::any detail_;
};

// A class and not an alias, because only a class can be [[nodiscard]]. Ignore a result on purpose with (void).
template <class T = void>
class [[nodiscard]] Result : public std::expected<T, Error> {
public:
    using std::expected<T, Error>::expected;
};

template <class... Arguments>
std::unexpected<Error> fail(fmt::format_string<Arguments...> format, Arguments&&... arguments)
{
    return std::unexpected(Error(fmt::format(format, std::forward<Arguments>(arguments)...)));
}

inline std::unexpected<Error> fail(Error error)
{
    return std::unexpected(std::move(error));
}

inline std::unexpected<Error> fail(ErrorKind const& kind)
{
    return std::unexpected(Error(std::string(kind.message()), kind));
}

// Prepends the operation to the message if the result is an error: TRY(within("open db", OpenDB(path))).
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

// Evaluates to the value of a Result, or returns its error from the calling function.
#define TRY(...)                                                                                                       \
    ({                                                                                                                 \
        auto try_result_ = (__VA_ARGS__);                                                                              \
        if (!try_result_) [[unlikely]]                                                                                 \
            return std::unexpected(std::move(try_result_).error());                                                    \
        ::zelvik::detail::take(std::move(try_result_));                                                                \
    })
