/*
 * Reads the start of a model file and picks the architecture and the pooling type out of its list
 * of keys and values. The reader only moves forward, so each unwanted value must be skipped by its
 * exact size for the next key to be found. Running out of data is not an error: the loops stop,
 * and the header keeps what was found until then.
 */
#include "llmserver/gguf_header.h"

#include <bit>
#include <cstring>
#include <fstream>

namespace zelvik::llmserver {

namespace {

static_assert(std::endian::native == std::endian::little, "the file's numbers are read as they are");

// The model's parameters come before its vocabulary, which takes megabytes.
constexpr std::size_t headerBytes = 64 << 10;

constexpr std::uint32_t typeUint32 = 4, typeText = 8, typeList = 9;
// Indexed by the type number. Text and lists have 0 here because skip() measures them by their own
// length fields.
constexpr std::size_t sizeOfType[] = { 1, 1, 2, 2, 4, 4, 4, 1, 0, 0, 8, 8, 8 };

// Once a value lies beyond the end of the data, `rest` is empty and every further value is 0 or empty.
struct Reader {
    std::string_view take(std::uint64_t size)
    {
        if (size > rest.size()) {
            rest = {};
            return {};
        }
        auto const taken = rest.substr(0, size);
        rest.remove_prefix(size);
        return taken;
    }

    template <class Number>
    Number number()
    {
        Number value = 0;
        // Copied byte by byte because numbers in the file need not be aligned. With 3 bytes left,
        // a 4-byte number drops them and gives 0.
        if (auto const bytes = take(sizeof value); !bytes.empty())
            std::memcpy(&value, bytes.data(), sizeof value);
        return value;
    }

    // A text is an 8-byte length followed by that many bytes, without a terminator.
    std::string_view text() { return take(number<std::uint64_t>()); }

    // The size of an unknown type cannot be told, so the rest is dropped and reading ends.
    void skip(std::uint32_t type)
    {
        if (type == typeText)
            text();
        else if (type == typeList)
            skipList();
        else
            take(type < std::size(sizeOfType) ? sizeOfType[type] : rest.size());
    }

    void skipList()
    {
        auto const type = number<std::uint32_t>();
        auto const count = number<std::uint64_t>();
        // Giving up here also keeps skip() and skipList() from calling each other to a depth that
        // the file decides.
        if (type == typeList) // not used by any model
            rest = {};
        // The count comes from the file and may be huge; the test for an empty rest ends the loop
        // with the data.
        for (std::uint64_t i = 0; i < count && !rest.empty(); ++i)
            skip(type);
    }

    std::string_view rest;
};

} // namespace

GgufHeader readGgufHeader(Path const& path)
{
    std::string data(headerBytes, '\0');
    std::ifstream file(path, std::ios::binary);
    file.read(data.data(), static_cast<std::streamsize>(data.size()));
    // A missing file gives 0 bytes, and the signature test below then returns an empty header.
    data.resize(static_cast<std::size_t>(file.gcount()));

    Reader reader { data };
    GgufHeader header;
    if (reader.take(4) != "GGUF" || reader.number<std::uint32_t>() < 2) // the first version had shorter numbers
        return header;
    reader.number<std::uint64_t>(); // of tensors
    auto const count = reader.number<std::uint64_t>();
    for (std::uint64_t i = 0; i < count && !reader.rest.empty(); ++i) {
        auto const key = reader.text();
        auto const type = reader.number<std::uint32_t>();
        // A known key with an unexpected type goes to skip(), which keeps the reader in step.
        if (key == "general.architecture" && type == typeText)
            header.architecture = reader.text();
        else if (key.ends_with(".pooling_type") && type == typeUint32)
            header.poolingType = reader.number<std::uint32_t>();
        else
            reader.skip(type);
    }
    return header;
}

} // namespace zelvik::llmserver
