// JSON in three forms: records (structs that list their fields), dynamic values, and raw text.
//
// A record names its keys once and is read and written by that list, in that order:
//
//     struct VersionRange {
//         std::string Name;
//         std::int64_t Minimum = 0;
//         static constexpr auto fields = json::fields(
//             json::field("name", &VersionRange::Name), json::optional("minimum", &VersionRange::Minimum));
//     };
//     auto range = TRY(json::decode<VersionRange>(text));
//     std::string text = json::encode(range);
//
// Reading a record: keys match exactly, else without regard to case; unknown keys are ignored; null leaves a field as
// it is; a wrong type is an error that names the key. Invalid UTF-8 is repaired when reading and writing.
//
// A Time is RFC 3339 text in UTC and is always written; a LocalTime has the offset of the local clock. The default
// value, Time {}, means "not set" and is written as "0001-01-01T00:00:00Z".
#pragma once

#include "base/clock.h"
#include "base/result.h"

#include <array>
#include <concepts>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace zelvik::json {

class Value;
using Array = std::vector<Value>;
using Object = std::map<std::string, Value, std::less<>>; // written in byte order of the keys

// Unparsed JSON. Reading keeps the text unchanged. Writing uses the layout of the surrounding document, and writes null
// when it is empty.
struct Raw {
    std::string text;

    bool empty() const; // also when the text is only white space
    bool operator==(Raw const&) const = default;
};

struct LocalTime : Time {
    LocalTime() = default;
    LocalTime(Time time)
        : Time(time)
    {
    }
};

// Any JSON value. Integers stay exact up to 64 bits; a number with a point or an exponent is a double.
class Value {
public:
    Value() = default;
    Value(std::nullptr_t) { }
    Value(std::same_as<bool> auto boolean)
        : data_(boolean)
    {
    }
    Value(std::signed_integral auto number)
        : data_(std::int64_t(number))
    {
    }
    template <std::unsigned_integral Number>
    requires(!std::same_as<Number, bool>) Value(Number number)
        : data_(std::uint64_t(number))
    {
    }
    Value(std::floating_point auto number)
        : data_(double(number))
    {
    }
    Value(std::string text)
        : data_(std::move(text))
    {
    }
    Value(std::string_view text)
        : data_(std::string(text))
    {
    }
    Value(char const* text)
        : data_(std::string(text))
    {
    }
    Value(Array array)
        : data_(std::move(array))
    {
    }
    Value(Object object)
        : data_(std::move(object))
    {
    }
    Value(Raw raw)
        : data_(std::move(raw))
    {
    }

    bool isNull() const { return std::holds_alternative<std::nullptr_t>(data_); }

    // The content if the value has that type, otherwise null.
    std::string const* text() const { return std::get_if<std::string>(&data_); }
    Array const* array() const { return std::get_if<Array>(&data_); }
    Object const* object() const { return std::get_if<Object>(&data_); }
    Array* array() { return std::get_if<Array>(&data_); }
    Object* object() { return std::get_if<Object>(&data_); }
    std::optional<bool> boolean() const;
    std::optional<std::int64_t> integer() const; // an integer that fits; 2.0 is not one
    std::optional<std::uint64_t> unsignedInteger() const;
    std::optional<double> number() const; // any number

    // An object's member; null if it is missing or this is not an object.
    Value const* find(std::string_view key) const;
    // A string member; empty if it is missing or not a string.
    std::string_view textAt(std::string_view key) const;

    // These convert the value to an object or an array if it is not one yet.
    Value& operator[](std::string_view key);
    void push(Value);

    bool operator==(Value const&) const = default;

private:
    friend class Writer;
    std::variant<std::nullptr_t, bool, std::int64_t, std::uint64_t, double, std::string, Array, Object, Raw> data_
        = nullptr;
};

// ---- Reading

constexpr int defaultDepthLimit = 500;

// A decoded value takes up to 130 bytes however short its text is, so requests may hold only this many. It is enough
// for any 512 KiB of JSON.
constexpr std::size_t requestValueLimit = 300'000;

// A pull parser. The first error is kept: later reads return empty values, and finish() returns the error.
class Reader {
public:
    explicit Reader(std::string_view text, int depthLimit = defaultDepthLimit);

    bool refuseUnknownKeys = false;

    // Bounds the memory that decoding takes, for input from outside: fails after requestValueLimit list elements and
    // object members, skipped ones included, and on a large text that is not UTF-8, as repairing it triples its size.
    void applyRequestLimits();
    void countElement(std::size_t size); // of a list or map; a large record counts as several values

    enum class Kind { Null, Boolean, Number, Text, List, Map, Nothing };
    Kind next(); // peeks at the type of the next value

    bool readNull(); // consumes the next value and returns true if it is null
    bool readBoolean();
    std::int64_t readInteger();
    std::uint64_t readUnsignedInteger();
    double readNumber();
    std::string readText();
    Time readTime();
    Value readValue();
    std::string_view skipValue(); // validates the value and returns its text

    // for (reader.enter('['); reader.more(']');) …one value…
    // for (reader.enter('{'); reader.more('}');) { auto key = reader.readKey(); …one value… }
    void enter(char bracket);
    bool more(char bracket);
    std::string readKey();

    void fail(std::string_view message); // the last key is prepended to the message
    void unknownKey();                   // skips or refuses the value of an unknown key
    bool failed() const { return error_.has_value(); }

    // After the last value: fails when anything but white space follows.
    Result<> finish();
    // Like finish(), but ignores what follows the first value.
    Result<> finishFirst() const;

private:
    void skipSpace();
    void syntaxError(std::string_view expected);
    std::string_view scanNumber();
    bool scanText(std::string* decoded);
    bool scanWord(std::string_view word);
    void skipScalar();
    void skipKey();
    void countValues(std::size_t);

    std::string_view text_;
    std::size_t at_ = 0;
    int depth_ = 0;
    int depthLimit_;
    bool first_ = false; // just entered a list or an object
    std::size_t valuesLeft_ = SIZE_MAX;
    std::string key_; // the start of the last key, for error messages
    std::optional<Error> error_;
};

// ---- Writing

struct Layout {
    bool indented = false;    // two spaces per level
    bool escapeMarkup = true; // <, > and & as \u003c, \u003e and \u0026
};

class Writer {
public:
    explicit Writer(Layout layout = {})
        : layout_(layout)
    {
    }

    void null();
    void boolean(bool);
    void integer(std::int64_t);
    void unsignedInteger(std::uint64_t);
    void number(double);
    void text(std::string_view);
    void time(Time);
    void localTime(Time);
    void value(Value const&);
    void raw(std::string_view);

    void open(char bracket);
    void key(std::string_view);
    void element(); // before each value of a list
    void close(char bracket);

    std::string take() { return std::move(out_); }

private:
    void separate();
    void string(std::string_view);

    Layout layout_;
    std::string out_;
    int depth_ = 0;
    bool empty_ = true; // nothing written yet at this level
};

// ---- Records

enum class WhenEmpty { Write, Omit, WriteNull };

template <class Record, class Member>
struct Field {
    std::string_view key;
    Member Record::*member;
    WhenEmpty whenEmpty;
};

// Always written.
template <class Record, class Member>
constexpr Field<Record, Member> field(std::string_view key, Member Record::*member)
{
    return { key, member, WhenEmpty::Write };
}

// Omitted when empty: "", 0, false, an empty list, nullopt.
template <class Record, class Member>
constexpr Field<Record, Member> optional(std::string_view key, Member Record::*member)
{
    return { key, member, WhenEmpty::Omit };
}

// Written as null while it holds its empty value.
template <class Record, class Member>
constexpr Field<Record, Member> nullable(std::string_view key, Member Record::*member)
{
    return { key, member, WhenEmpty::WriteNull };
}

// A record's fields, as a function that passes them all to `use`. Unlike a std::tuple it is one flat object, which the
// compiler builds much faster.
template <class... Fields>
constexpr auto fields(Fields... all)
{
    return [=](auto&& use) { return use(all...); };
}

template <class T>
concept IsRecord = !std::is_void_v<decltype(T::fields)>;

template <class T>
void write(Writer& writer, T const& value);
template <class T>
void read(Reader& reader, T& value);

template <class T>
std::string encode(T const& value, Layout layout = {})
{
    Writer writer(layout);
    write(writer, value);
    return writer.take();
}

namespace detail {
// Inside a record, null means "not given". At the top level it is an error.
template <class T>
void readWhole(Reader& reader, T& value)
{
    if (IsRecord<T> && reader.next() == Reader::Kind::Null)
        reader.fail("expected an object");
    read(reader, value);
}
}

// The text must be exactly one value.
template <class T = Value>
Result<T> decode(std::string_view text)
{
    Reader reader(text);
    T value {};
    detail::readWhole(reader, value);
    TRY(reader.finish());
    return value;
}

// Decodes the first value and ignores the rest of the text.
template <class T = Value>
Result<T> decodeFirst(std::string_view text)
{
    Reader reader(text);
    T value {};
    detail::readWhole(reader, value);
    TRY(reader.finishFirst());
    return value;
}

// As decodeFirst(), within the limits of Reader::applyRequestLimits().
template <class T = Value>
Result<T> decodeRequest(std::string_view text)
{
    Reader reader(text);
    reader.applyRequestLimits();
    T value {};
    detail::readWhole(reader, value);
    TRY(reader.finishFirst());
    return value;
}

// ---- How each type is read and written

namespace detail {

template <class T>
constexpr bool isList = false;
template <class T>
constexpr bool isList<std::vector<T>> = true;
template <class T>
constexpr bool isMap = false;
template <class T, class... More>
constexpr bool isMap<std::map<std::string, T, More...>> = true;
template <class T>
constexpr bool isOptional = false;
template <class T>
constexpr bool isOptional<std::optional<T>> = true;

template <class T>
bool isEmpty(T const& value)
{
    if constexpr (requires { value.empty(); })
        return value.empty();
    else if constexpr (isOptional<T>)
        return !value;
    else if constexpr (std::is_arithmetic_v<T>)
        return value == T {};
    else
        return false;
}

} // namespace detail

template <class T>
void write(Writer& writer, T const& value)
{
    if constexpr (std::same_as<T, Value>) {
        writer.value(value);
    } else if constexpr (std::same_as<T, Raw>) {
        writer.raw(value.text);
    } else if constexpr (std::same_as<T, bool>) {
        writer.boolean(value);
    } else if constexpr (std::signed_integral<T>) {
        writer.integer(value);
    } else if constexpr (std::unsigned_integral<T>) {
        writer.unsignedInteger(value);
    } else if constexpr (std::floating_point<T>) {
        writer.number(value);
    } else if constexpr (std::convertible_to<T, std::string_view>) {
        writer.text(value);
    } else if constexpr (std::same_as<T, Time>) {
        writer.time(value);
    } else if constexpr (std::same_as<T, LocalTime>) {
        writer.localTime(value);
    } else if constexpr (detail::isOptional<T>) {
        if (value)
            write(writer, *value);
        else
            writer.null();
    } else if constexpr (detail::isList<T>) {
        writer.open('[');
        for (auto const& element : value) {
            writer.element();
            write(writer, element);
        }
        writer.close(']');
    } else if constexpr (detail::isMap<T>) {
        writer.open('{');
        for (auto const& [key, member] : value) {
            writer.key(key);
            write(writer, member);
        }
        writer.close('}');
    } else {
        static_assert(IsRecord<T>, "a record lists its fields");
        writer.open('{');
        auto const one = [&](auto const& field) {
            bool const empty = field.whenEmpty != WhenEmpty::Write && detail::isEmpty(value.*field.member);
            if (empty && field.whenEmpty == WhenEmpty::Omit)
                return;
            writer.key(field.key);
            if (empty)
                writer.null();
            else
                write(writer, value.*field.member);
        };
        T::fields([&](auto const&... all) { (one(all), ...); });
        writer.close('}');
    }
}

// The index of the key, also if it differs in case; keys.size() if it is missing.
std::size_t findKey(std::span<std::string_view const> keys, std::string_view key);

template <class T>
void read(Reader& reader, T& value)
{
    if constexpr (std::same_as<T, Value>) {
        value = reader.readValue();
    } else if constexpr (std::same_as<T, Raw>) {
        value.text = reader.skipValue();
    } else if (reader.readNull()) {
        return;
    } else if constexpr (std::same_as<T, bool>) {
        value = reader.readBoolean();
    } else if constexpr (std::signed_integral<T>) {
        auto const number = reader.readInteger();
        if (!std::in_range<T>(number))
            reader.fail("the number is too large");
        else
            value = static_cast<T>(number);
    } else if constexpr (std::unsigned_integral<T>) {
        auto const number = reader.readUnsignedInteger();
        if (!std::in_range<T>(number))
            reader.fail("the number is too large");
        else
            value = static_cast<T>(number);
    } else if constexpr (std::floating_point<T>) {
        value = static_cast<T>(reader.readNumber());
    } else if constexpr (std::same_as<T, std::string>) {
        value = reader.readText();
    } else if constexpr (std::derived_from<T, Time>) {
        value = reader.readTime();
    } else if constexpr (detail::isOptional<T>) {
        read(reader, value ? *value : value.emplace());
    } else if constexpr (detail::isList<T>) {
        value.clear();
        for (reader.enter('['); reader.more(']');) {
            reader.countElement(sizeof(typename T::value_type));
            read(reader, value.emplace_back());
        }
    } else if constexpr (detail::isMap<T>) {
        for (reader.enter('{'); reader.more('}');) {
            auto key = reader.readKey();
            reader.countElement(sizeof(typename T::mapped_type));
            read(reader, value[std::move(key)]);
        }
    } else {
        static_assert(IsRecord<T>, "a record lists its fields");
        static constexpr auto keys
            = T::fields([](auto const&... all) { return std::array<std::string_view, sizeof...(all)> { all.key... }; });
        for (reader.enter('{'); reader.more('}');) {
            auto const wanted = findKey(keys, reader.readKey());
            std::size_t index = 0;
            auto const one = [&](auto const& field) {
                if (index++ != wanted)
                    return false;
                read(reader, value.*field.member);
                return true;
            };
            if (!T::fields([&](auto const&... all) { return (one(all) || ...); }))
                reader.unknownKey();
        }
    }
}

} // namespace zelvik::json
