// The arguments of a page's call, read one by one. A failure's text is for the page as it stands.
#pragma once

#include "base/json.h"

namespace zelvik {

class CommandArguments {
public:
    // The text is a JSON object; an empty one stands for a call that brought bytes in its place. Both texts must
    // outlive this object.
    CommandArguments(std::string_view command, std::string_view text);

    // A text, a boolean, a whole number that fits, or json::Raw for anything.
    template <class T>
    Result<T> required(std::string_view key) const
    {
        return read<T>(key, TRY(find_required(key)));
    }
    // An argument that is null counts as absent.
    template <class T>
    Result<std::optional<T>> optional(std::string_view key) const
    {
        auto const given = TRY(find(key));
        if (!given || *given == "null")
            return std::nullopt;
        return TRY(read<T>(key, *given));
    }
    // A list of numbers from 0 to 255, or {"base64":"…"}, which is what page_channel.js makes of one.
    Result<std::string> required_bytes(std::string_view key) const;

    std::unexpected<Error> refuse(std::string_view key, std::string_view reason) const;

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
            return refuse(key, read.error().text());
        return value;
    }

    std::string_view const command_;
    bool const is_bytes_;
    std::map<std::string, std::string_view, std::less<>> given_;
};

} // namespace zelvik
