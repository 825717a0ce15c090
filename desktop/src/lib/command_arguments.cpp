/*
 * Splits the JSON object of a call into its top-level values without decoding them; a value is
 * decoded when a command asks for it by name. So errors appear in the order in which a command
 * reads its arguments, and one that it doesn't read isn't checked for its type.
 */
#include "lib/command_arguments.h"

#include "base/crypto.h"

namespace zelvik {

// If the text isn't an object, there are no values, and required() reports a missing key. Of a
// repeated key the last value stays.
CommandArguments::CommandArguments(std::string_view command, std::string_view text)
    : command_(command)
    , is_bytes_(text.empty())
{
    json::Reader reader(text);
    if (reader.next() != json::Reader::Kind::Map)
        return;
    for (reader.enter('{'); reader.more('}');) {
        auto key = reader.readKey();
        // A view into `text`, not a copy.
        values_[std::move(key)] = reader.skipValue();
    }
}

std::unexpected<Error> CommandArguments::invalid_argument(std::string_view key, std::string_view reason) const
{
    return fail("invalid args `{}` for command `{}`: {}", key, command_, reason);
}

// Absence is an empty optional, but a binary payload is an error, even for optional().
Result<std::optional<std::string_view>> CommandArguments::find(std::string_view key) const
{
    if (is_bytes_)
        return invalid_argument(key,
            fmt::format("command {} expected a value for key {} but the IPC call used a bytes payload", command_, key));
    auto const found = values_.find(key);
    return found == values_.end() ? std::nullopt : std::optional(found->second);
}

// A null is not missing: it is returned as the text "null" and left to the reading.
Result<std::string_view> CommandArguments::find_required(std::string_view key) const
{
    auto const value_text = TRY(find(key));
    if (!value_text)
        return invalid_argument(key, fmt::format("command {} missing required key {}", command_, key));
    return *value_text;
}

Result<std::string> CommandArguments::required_bytes(std::string_view key) const
{
    auto const value_text = TRY(find_required(key));
    constexpr std::string_view packed_begin = R"({"base64":")", packed_end = R"("})";
    // Compares raw text, so the packed form is recognised just in this spelling, without spaces.
    // From {"base64":"JVBERg=="} it cuts out JVBERg==, the four bytes 37, 80, 68, 70.
    if (value_text.starts_with(packed_begin) && value_text.ends_with(packed_end)) {
        auto const packed
            = value_text.substr(packed_begin.size(), value_text.size() - packed_begin.size() - packed_end.size());
        if (auto bytes = crypto::decodeBase64(packed))
            return bytes;
    }
    // Packed text that can't be decoded ends up here too and is refused for not being an array.
    json::Reader reader(value_text);
    std::string bytes;
    for (reader.enter('['); reader.more(']');) {
        auto const byte = reader.readUnsignedInteger();
        if (byte > 255)
            reader.fail("expected a number from 0 to 255");
        bytes += static_cast<char>(byte);
    }
    if (auto const read = reader.finish(); !read)
        return invalid_argument(key, read.error().text());
    return bytes;
}

} // namespace zelvik
