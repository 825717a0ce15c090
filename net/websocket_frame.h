// Encoding and parsing of WebSocket frames.
#pragma once

#include "base/result.h"

#include <array>
#include <cstdint>
#include <optional>
#include <span>

namespace zelvik::http {

enum class Opcode { Continuation = 0, Text = 1, Binary = 2, Close = 8, Ping = 9, Pong = 10 };

using MaskingKey = std::array<char, 4>;

struct Frame {
    bool last = true; // of its message
    Opcode opcode = Opcode::Text;
    std::uint64_t length = 0; // of the payload
    std::optional<MaskingKey> key;
    std::size_t headerSize = 0; // the payload follows

    bool isControl() const { return opcode >= Opcode::Close; }
};

// Parses the header of the first frame; returns nothing if it is incomplete. Fails with Cause::Syntax.
Result<std::optional<Frame>> parseFrame(std::string_view bytes);

// Encodes an unfragmented frame. A client must mask its frames with an unpredictable key.
std::string encodeFrame(Opcode, std::string_view payload, std::optional<MaskingKey> = {});

void mask(std::span<char> payload, MaskingKey); // also unmasks

} // namespace zelvik::http
