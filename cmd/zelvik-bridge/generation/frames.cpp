#include "generation/frames.h"

#include "base/text.h"
#include "lib/airuntimeprotocol/event_envelope.h"
#include "net/http.h"

namespace zelvik::generation {

using airuntimeprotocol::EventEnvelope;

namespace {

struct ContentChunk {
    struct Delta {
        std::string content;
        static constexpr auto fields = json::fields(json::field("content", &Delta::content));
    };
    struct Choice {
        Delta delta;
        static constexpr auto fields = json::fields(json::field("delta", &Choice::delta));
    };

    std::vector<Choice> choices;
    static constexpr auto fields = json::fields(json::field("choices", &ContentChunk::choices));
};

// The trimmed rest of the line if it begins with the prefix.
std::optional<std::string_view> fieldValue(std::string_view line, std::string_view prefix)
{
    line = text::trim(line);
    if (!line.starts_with(prefix))
        return std::nullopt;
    return text::trim(line.substr(prefix.size()));
}

} // namespace

std::string contentChunkFrame(std::string_view text)
{
    return R"(data: {"choices":[{"delta":{"content":)" + json::encode(text) + "}}]}\n\n";
}

std::string errorFrame(std::string_view message)
{
    return http::sseFrame("error", json::encode(json::Object { { "error", message } }));
}

std::string canonicalRuntimeFrame(EventEnvelope const& envelope)
{
    return http::sseFrame("runtime", json::encode(envelope));
}

std::string parseDeltaContent(std::string_view frame)
{
    auto const data = fieldValue(frame, "data:");
    if (!data)
        return {};
    auto chunk = json::decode<ContentChunk>(*data);
    if (!chunk || chunk->choices.empty())
        return {};
    return std::move(chunk->choices.front().delta.content);
}

std::string parseSSEEventPayload(std::string_view frame, std::string_view event)
{
    if (event.empty() || frame.find(event) == std::string_view::npos)
        return {};
    bool matches = false;
    std::vector<std::string> dataLines;
    for (auto const line : text::split(frame, '\n')) {
        if (auto const name = fieldValue(line, "event:"))
            matches = *name == event;
        else if (auto const data = fieldValue(line, "data:"); data && !data->empty())
            dataLines.emplace_back(*data);
    }
    return matches ? text::join(dataLines, "\n") : "";
}

std::optional<EventEnvelope> parseCanonicalRuntimeFrame(std::string_view frame)
{
    for (auto const line : text::split(frame, '\n')) {
        auto const data = fieldValue(line, "data:");
        if (!data)
            continue;
        if (auto envelope = json::decode<EventEnvelope>(*data); envelope && !envelope->Kind.empty())
            return *std::move(envelope);
    }
    return std::nullopt;
}

} // namespace zelvik::generation
