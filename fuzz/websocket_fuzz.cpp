#include "base/text.h"
#include "fuzz/fuzz.h"
#include "net/framed_connection.h"

#include <deque>

namespace zelvik::fuzz {

namespace {

using Role = http::FramedConnection::Role;

constexpr std::size_t messageLimit = 1000; // small enough for the fuzzer to exceed

// Delivers one piece per read and appends what is written to `output`.
class FakeConnection final : public http::Connection {
public:
    FakeConnection(std::vector<std::string_view> const& pieces, std::string& output)
        : pieces_(pieces.begin(), pieces.end())
        , output_(output)
    {
    }

    Result<std::size_t> read(char* buffer, std::size_t size, Context const&) override
    {
        if (pieces_.empty())
            return 0;
        auto const count = pieces_.front().copy(buffer, size);
        pieces_.front().remove_prefix(count);
        if (pieces_.front().empty())
            pieces_.pop_front();
        return count;
    }
    Result<> write(std::string_view bytes) override
    {
        output_ += bytes;
        return {};
    }
    void setWriteTimeout(Duration) override { }
    void finish() override { }
    void close() override { }

private:
    std::deque<std::string_view> pieces_;
    std::string& output_;
};

// Describes the received messages, the final error and, for a server, the frames that it sent. A client masks its
// frames with a random key, so they can't be compared.
std::string receiveAll(Role role, std::vector<std::string_view> const& pieces)
{
    std::string sent;
    http::FramedConnection socket(
        role, std::make_unique<FakeConnection>(pieces, sent), { .messageLimit = messageLimit });
    for (std::string received;;) {
        auto const message = socket.receive(Context::background());
        if (!message)
            return received + message.error().text() + (role == Role::Server ? sent : "");
        require(message->data.size() <= messageLimit, "no message exceeds the limit");
        require(message->binary || text::isValidUtf8(message->data), "a text message is valid UTF-8");
        received += fmt::format("{} {} {}\n", message->binary, message->data.size(), message->data);
    }
}

void testRoundTrip(std::string_view payload)
{
    auto const frame = http::encodeFrame(http::Opcode::Binary, payload, http::MaskingKey { 1, 2, 3, 4 });
    std::string sent;
    http::FramedConnection socket(
        Role::Server, std::make_unique<FakeConnection>(splitRandomly(frame), sent), { .messageLimit = payload.size() });
    auto const message = socket.receive(Context::background());
    require(message.has_value(), "an encoded frame can be received");
    requireEqual(message->data, payload, "a payload survives a round trip");
}

} // namespace

void testInput(std::string_view input)
{
    for (auto const role : { Role::Server, Role::Client }) {
        requireEqual(receiveAll(role, { input }), receiveAll(role, splitRandomly(input)),
            "splitting the input doesn't change the messages");
    }
    testRoundTrip(input);
}

} // namespace zelvik::fuzz
