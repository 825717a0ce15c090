#include "capture/capture_records.h"

#include <algorithm>
#include <array>

namespace zelvik {

namespace {

struct Field {
    std::string_view key;
    std::string_view other_key;
    bool required;
    void (*read)(json::Reader&, CaptureStartArgs&);
};

constexpr std::array fields {
    Field { "port", "port", true,
        [](json::Reader& reader, CaptureStartArgs& args) {
            auto const port = reader.readUnsignedInteger();
            if (!std::in_range<std::uint16_t>(port))
                reader.fail("the number is too large");
            args.port = static_cast<std::uint16_t>(port);
        } },
    Field { "session_id", "sessionId", true,
        [](json::Reader& reader, CaptureStartArgs& args) { args.session_id = reader.readText(); } },
    Field { "pin", "pin", true, [](json::Reader& reader, CaptureStartArgs& args) { args.pin = reader.readText(); } },
    Field { "channels", "channels", true,
        [](json::Reader& reader, CaptureStartArgs& args) {
            for (reader.enter('['); reader.more(']');)
                args.channels.push_back(reader.readText());
        } },
    Field { "mic_device_id", "micDeviceId", false,
        [](json::Reader& reader, CaptureStartArgs& args) { json::read(reader, args.mic_device_id); } },
    Field { "include_system", "includeSystem", false,
        [](json::Reader& reader, CaptureStartArgs& args) { args.include_system = reader.readBoolean(); } },
};

}

Result<CaptureStartArgs> read_capture_start_args(std::string_view json)
{
    CaptureStartArgs args;
    std::array<bool, fields.size()> given {};
    json::Reader reader(json);
    if (reader.next() == json::Reader::Kind::List) {
        std::size_t at = 0;
        for (reader.enter('['); reader.more(']'); ++at) {
            if (at == fields.size())
                reader.fail("the list is too long");
            else
                fields[at].read(reader, args), given[at] = true;
        }
    } else {
        for (reader.enter('{'); reader.more('}');) {
            auto const key = reader.readKey();
            auto const field = std::ranges::find_if(
                fields, [&](Field const& candidate) { return key == candidate.key || key == candidate.other_key; });
            if (field == fields.end())
                reader.skipValue();
            else if (std::exchange(given[std::size_t(field - fields.begin())], true))
                reader.fail("given twice");
            else
                field->read(reader, args);
        }
    }
    TRY(reader.finish());
    for (std::size_t i = 0; i < fields.size(); ++i) {
        if (fields[i].required && !given[i])
            return fail("missing field `{}`", fields[i].key);
    }
    return args;
}

} // namespace zelvik
