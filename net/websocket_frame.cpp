/*
 * Translates between WebSocket frames and bytes. parseFrame() reads the header alone and can be
 * called again with more bytes while it returns nothing; the caller finds the payload after
 * headerSize and unmasks it with mask(). encodeFrame() writes the shortest length field that fits
 * and masks its own copy of the payload.
 */
#include "net/websocket_frame.h"

namespace zelvik::http {

namespace {

constexpr unsigned lastBit = 0x80;
constexpr unsigned maskedBit = 0x80;
constexpr std::size_t maxControlPayload = 125;

void appendBigEndian(std::string& bytes, std::uint64_t number, int count)
{
    // The highest byte goes first: 382 (0x017E) in two bytes becomes 01 7E.
    while (count-- > 0)
        bytes += static_cast<char>(number >> (8 * count));
}

}

Result<std::optional<Frame>> parseFrame(std::string_view bytes)
{
    auto const byte = [&](std::size_t at) { return static_cast<unsigned char>(bytes[at]); };
    if (bytes.size() < 2)
        return std::nullopt;

    Frame frame { .last = (byte(0) & lastBit) != 0, .opcode = Opcode(byte(0) & 0x0F), .length = byte(1) & 0x7Fu };
    // Refuses the three reserved bits and the opcodes 3 to 7 and 11 to 15.
    if ((byte(0) & 0x70) != 0 || int(frame.opcode) > 10 || (int(frame.opcode) > 2 && int(frame.opcode) < 8))
        return fail(Error("unknown kind of frame", Cause::Syntax));
    // The length still holds its raw seven bits here, so 126 and 127, which announce a longer
    // length field, are refused for control frames as well.
    if (frame.isControl() && (!frame.last || frame.length > maxControlPayload))
        return fail(Error("malformed control frame", Cause::Syntax));

    std::size_t const lengthSize = frame.length == 126 ? 2 : frame.length == 127 ? 8 : 0;
    bool const masked = (byte(1) & maskedBit) != 0;
    frame.headerSize = 2 + lengthSize + (masked ? MaskingKey().size() : 0);
    if (bytes.size() < frame.headerSize)
        return std::nullopt;
    // For the bytes 82 7E 01 00 the length goes from 0 to 1 and then to 256.
    if (lengthSize > 0) {
        frame.length = 0;
        for (std::size_t i = 0; i < lengthSize; ++i)
            frame.length = frame.length << 8 | byte(2 + i);
    }
    if (masked)
        bytes.copy(frame.key.emplace().data(), MaskingKey().size(), 2 + lengthSize);
    return frame;
}

std::string encodeFrame(Opcode opcode, std::string_view payload, std::optional<MaskingKey> key)
{
    unsigned const masked = key ? maskedBit : 0;
    std::string frame;
    // The longest header has 14 bytes: 2 fixed, 8 of length and 4 of key.
    frame.reserve(payload.size() + 14);
    frame += static_cast<char>(lastBit | unsigned(opcode));
    if (payload.size() < 126) {
        frame += static_cast<char>(masked | payload.size());
    } else {
        bool const isShort = payload.size() <= 0xFFFF;
        frame += static_cast<char>(masked | (isShort ? 126 : 127));
        appendBigEndian(frame, payload.size(), isShort ? 2 : 8);
    }
    if (!key)
        return frame.append(payload);
    frame.append(key->data(), key->size());
    frame.append(payload);
    mask(std::span(frame).last(payload.size()), *key);
    return frame;
}

void mask(std::span<char> payload, MaskingKey key)
{
    // Applying the same key twice restores the bytes. The key starts anew with each call, so a
    // payload handled in pieces must be cut at multiples of 4.
    for (std::size_t i = 0; i < payload.size(); ++i)
        payload[i] ^= key[i % key.size()];
}

} // namespace zelvik::http
