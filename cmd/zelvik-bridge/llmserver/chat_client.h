// Requests to a llama-server's OpenAI-compatible chat endpoint, buffered or streamed.
#pragma once

#include "net/http_client.h"

#include <optional>

namespace zelvik::llmserver {

constexpr Duration completionTimeout = std::chrono::seconds(300);

// For a JSON answer. A model that goes astray would otherwise write until its context is full.
constexpr int structuredAnswerTokens = 4096;

// Shown to the user as they are.
inline constexpr ErrorKind errTextTooLong {
    "This text is too long for this model. Shorten it, begin a new conversation, or choose another model."
};
inline constexpr std::string_view cutOffNote
    = "\n\n*(The answer is cut off here: this conversation has become too long for this model.)*";

// Posts the JSON body to the server's /v1/chat/completions and returns the whole response, whatever its status.
Result<http::ClientResponse> postLLM(Context const&, std::string_view baseURL, std::string body);

struct CompletionPrompt {
    std::string system;
    std::string user;
    bool json = false; // the answer must be a JSON object
};

// One answer, not streamed, from any OpenAI-compatible server. It is trimmed and never empty. A JSON
// answer that is cut off is an error; a text ends with cutOffNote.
Result<std::string> completeLocalOpenAIChat(
    Context const&, std::string_view baseURL, std::string_view modelID, CompletionPrompt const&);

// The first 2048 bytes of the body, trimmed.
std::string readErrBody(http::ClientResponse const&);

// An error body may say that the prompt does not fit into the model's context.
struct ContextOverflow {
    std::int64_t promptTokens = 0;
    std::int64_t contextTokens = 0;
};
std::optional<ContextOverflow> contextOverflow(std::string_view errorBody);
inline bool isContextOverflow(std::string_view errorBody)
{
    return contextOverflow(errorBody).has_value();
}

struct oaiFunctionCall {
    std::string name;
    std::string arguments; // JSON text

    static constexpr auto fields = json::fields(
        json::field("name", &oaiFunctionCall::name), json::field("arguments", &oaiFunctionCall::arguments));
};

// One "data:" line of a streamed completion.
struct oaiStreamChunk {
    // Fragments with the same index belong to one call. Only the first has the id and the name.
    struct ToolCallFragment {
        std::int64_t index = 0;
        std::string id;
        oaiFunctionCall function;

        static constexpr auto fields = json::fields(json::field("index", &ToolCallFragment::index),
            json::field("id", &ToolCallFragment::id), json::field("function", &ToolCallFragment::function));
    };
    struct Delta {
        std::string content;
        std::vector<ToolCallFragment> tool_calls;

        static constexpr auto fields
            = json::fields(json::field("content", &Delta::content), json::field("tool_calls", &Delta::tool_calls));
    };
    struct Choice {
        Delta delta;
        std::string finish_reason; // in the last chunk: "length" if the answer is cut off

        static constexpr auto fields
            = json::fields(json::field("delta", &Choice::delta), json::field("finish_reason", &Choice::finish_reason));
    };
    struct Usage {
        std::int64_t prompt_tokens = 0;
        std::int64_t completion_tokens = 0;

        static constexpr auto fields = json::fields(json::field("prompt_tokens", &Usage::prompt_tokens),
            json::field("completion_tokens", &Usage::completion_tokens));
    };
    struct Timings {
        std::int64_t cache_n = 0; // tokens of the prompt that the server still had from the last request
        std::int64_t prompt_n = 0;
        std::int64_t predicted_n = 0;

        static constexpr auto fields = json::fields(json::field("cache_n", &Timings::cache_n),
            json::field("prompt_n", &Timings::prompt_n), json::field("predicted_n", &Timings::predicted_n));
    };

    std::vector<Choice> choices;
    Usage usage;       // zero unless the chunk reports it or has timings
    Timings timings;   // llama-server sends them with the last chunk, but a usage only if it was asked to
    json::Value error; // null in every chunk that streamLLM() passes on

    static constexpr auto fields
        = json::fields(json::field("choices", &oaiStreamChunk::choices), json::field("usage", &oaiStreamChunk::usage),
            json::field("timings", &oaiStreamChunk::timings), json::field("error", &oaiStreamChunk::error));
};

struct StreamOptions {
    std::size_t lineLimit = 1 << 20;
    Duration timeout = completionTimeout; // for the whole exchange; 0 means none
};

struct StreamedResponse {
    int status = 0;
    std::string errorBody; // unless the status is 200
    // Why the stream broke off: a lost connection, a line over the limit, an error frame, the end of the context.
    std::optional<Error> readError;
};

// Posts a request with "stream": true and calls onChunk for each chunk as it arrives. "[DONE]" and lines that are not
// chunks are skipped. Fails only when no response arrived.
Result<StreamedResponse> streamLLM(Context const&, std::string_view baseURL, std::string body,
    std::function<void(oaiStreamChunk const&)> const& onChunk, StreamOptions = {});

} // namespace zelvik::llmserver
