// Typed access to the arguments of a command. Error texts are returned to the page unchanged.
#pragma once

#include "base/json.h"

namespace zelvik {

class CommandArguments {
public:
    // `text` is a JSON object, or empty if the page sent a binary payload instead. Both strings must outlive this
    // object.
    CommandArguments(std::string_view command, std::string_view text);

    // T is a string, bool, an integer type (range-checked), or json::Raw for any value.
    template <class T>
    Result<T> required(std::string_view key) const
    {
        return read<T>(key, TRY(find_required(key)));
    }
    // An argument that is null counts as absent.
    template <class T>
    Result<std::optional<T>> optional(std::string_view key) const
    {
        auto const value_text = TRY(find(key));
        if (!value_text || *value_text == "null")
            return std::nullopt;
        return TRY(read<T>(key, *value_text));
    }
    // Accepts an array of numbers from 0 to 255, or {"base64":"…"}, which page_channel.js converts such an array to.
    Result<std::string> required_bytes(std::string_view key) const;

    std::unexpected<Error> invalid_argument(std::string_view key, std::string_view reason) const;

private:
    Result<std::optional<std::string_view>> find(std::string_view key) const;
    Result<std::string_view> find_required(std::string_view key) const;

    template <class T>
    Result<T> read(std::string_view key, std::string_view text) const
    {
        json::Reader reader(text);
        T value {};
        if (reader.next() == json::Reader::Kind::Null)
            reader.fail("expected a value, found null");
        json::read(reader, value);
        if (auto const read = reader.finish(); !read)
            return invalid_argument(key, read.error().text());
        return value;
    }

    std::string_view const command_;
    bool const is_bytes_;
    std::map<std::string, std::string_view, std::less<>> values_;
};

} // namespace zelvik
