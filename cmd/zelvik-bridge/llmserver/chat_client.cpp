/*
 * Requests to the chat endpoint all start from completionRequest(). One path hands back the raw
 * response, one reduces a buffered response to a single answer text, and one passes decoded chunks
 * to a callback while the body is still arriving. The status decides how a body is read: in the
 * buffered answer and in the stream, only a 200 body is decoded as model output, and any other
 * goes through readErrBody(). The callbacks set on a request run inside http::send(), so the
 * locals they capture must live until it returns.
 */
#include "llmserver/chat_client.h"

#include "base/text.h"
#include "net/event_stream.h"

namespace zelvik::llmserver {

namespace {

constexpr std::size_t errorBodyLimit = 2048;
// 1 MiB. A longer completion is reported as an error of its own, not decoded from a cut body.
constexpr std::size_t completionLimit = 1 << 20;

struct Completion {
    struct Message {
        std::string content;

        static constexpr auto fields = json::fields(json::field("content", &Message::content));
    };
    struct Choice {
        Message message;
        std::string finish_reason;

        static constexpr auto fields = json::fields(
            json::field("message", &Choice::message), json::field("finish_reason", &Choice::finish_reason));
    };
    std::vector<Choice> choices;

    static constexpr auto fields = json::fields(json::field("choices", &Completion::choices));
};

// baseURL must not end in a slash, because the path is appended with its own. Callers add their
// body limits and callbacks to the returned request before they send it.
http::ClientRequest completionRequest(std::string_view baseURL, std::string body, Duration timeout)
{
    http::ClientRequest request { .method = "POST",
        .url = fmt::format("{}/v1/chat/completions", baseURL),
        .body = std::move(body),
        .timeout = timeout,
        .onlyOwnServer = true };
    request.headers.set("Content-Type", "application/json");
    request.headers.set("Accept", "text/event-stream");
    return request;
}

// Finds the most readable form of the error: the "message" of an object, else the text of a plain
// string, else the whole value as JSON. So {"message":"x"} and "x" both report x, while
// {"code":500} is shown as it is.
std::unexpected<Error> reportedError(json::Value const& error)
{
    auto message = std::string(error.textAt("message"));
    if (message.empty())
        message = error.text() ? *error.text() : json::encode(error);
    return fail("llama-server reported an error: {}", message);
}

// Before September 2025, llama-server sent an error in a line of its own kind, and nothing after it.
Result<> checkOtherLine(std::string_view line)
{
    constexpr std::string_view errorPrefix = "error:";
    if (!line.starts_with(errorPrefix))
        return {};
    line.remove_prefix(errorPrefix.size());
    // What follows the prefix may be JSON or plain words. Text that does not decode is wrapped as
    // a JSON string, so that reportedError() can show it unchanged.
    return reportedError(json::decode(line).value_or(json::Value(line)));
}

} // namespace

Result<http::ClientResponse> postLLM(Context const& context, std::string_view baseURL, std::string body)
{
    return http::send(context, completionRequest(baseURL, std::move(body), completionTimeout));
}

Result<std::string> completeLocalOpenAIChat(
    Context const& context, std::string_view baseURL, std::string_view modelID, CompletionPrompt const& prompt)
{
    using json::Array, json::Object;
    Object body { { "model", modelID }, { "stream", false },
        { "messages",
            Array { Object { { "role", "system" }, { "content", prompt.system } },
                Object { { "role", "user" }, { "content", prompt.user } } } } };
    // llama-server enforces the type "json_object" only together with a schema.
    if (prompt.json) {
        body["response_format"] = Object { { "type", "json_object" }, { "schema", Object { { "type", "object" } } } };
        // An answer that reaches this limit ends with the finish reason "length", which is turned
        // into an error below, since half a JSON object is of no use.
        body["max_tokens"] = structuredAnswerTokens;
    }

    auto request = completionRequest(baseURL, json::encode(json::Value(std::move(body))), completionTimeout);
    request.bodyLimit = completionLimit;
    // An oversized body then arrives as a truncated response, not as a failed send, so its status
    // can still be examined.
    request.truncateAtLimit = true;
    // Tells a connection that broke while the body was read from a server that never answered.
    // Only the first gets the extra words in its error.
    bool hasStatus = false;
    request.onHeaders = [&](http::ClientResponse const&) { hasStatus = true; };
    auto const response = http::send(context, request);
    if (!response)
        return fail(hasStatus ? response.error().within("read local model completion") : response.error());
    // Tested before the general HTTP error, so that the user gets the advice to shorten the text
    // instead of a raw server message.
    if (response->status != 200 && isContextOverflow(readErrBody(*response)))
        return fail(errTextTooLong);
    if (response->status != 200)
        return fail("local model HTTP {}: {}", response->status, readErrBody(*response));
    // Must come before decoding: a cut body is broken JSON and would be called malformed.
    if (response->truncated)
        return fail("local model completion exceeded the response limit");

    auto const completion = json::decode<Completion>(response->body);
    if (!completion || completion->choices.empty())
        return fail("malformed completion from local model");
    bool const isCutOff = completion->choices.front().finish_reason == "length";
    if (isCutOff && prompt.json)
        return fail("the local model's answer became too long");
    // The emptiness test comes before the note is added, so a cut-off answer of nothing but spaces
    // is an error, not a lone note.
    auto const answer = text::trim(completion->choices.front().message.content);
    if (answer.empty())
        return fail("local model returned an empty completion");
    return std::string(answer).append(isCutOff ? cutOffNote : "");
}

std::string readErrBody(http::ClientResponse const& response)
{
    return std::string(text::trim(std::string_view(response.body).substr(0, errorBodyLimit)));
}

// For example, {"error":{"type":"exceed_context_size_error","n_prompt_tokens":9000,"n_ctx":8192}}
// gives { 9000, 8192 }. A missing number becomes 0 and the result is still an overflow; only the
// type decides.
std::optional<ContextOverflow> contextOverflow(std::string_view errorBody)
{
    auto const body = json::decode(errorBody);
    auto const* const error = body ? body->find("error") : nullptr;
    if (!error || error->textAt("type") != "exceed_context_size_error")
        return std::nullopt;
    auto const numberAt = [&](std::string_view key) {
        auto const* const number = error->find(key);
        return number ? number->integer().value_or(0) : 0;
    };
    return ContextOverflow { numberAt("n_prompt_tokens"), numberAt("n_ctx") };
}

// http::send() drives everything: the headers set the status, each piece of a 200 body goes to the
// reader, and the reader calls onData for the data lines. An error from onData travels back
// through feed() and ends up in readError.
Result<StreamedResponse> streamLLM(Context const& context, std::string_view baseURL, std::string body,
    std::function<void(oaiStreamChunk const&)> const& onChunk, StreamOptions options)
{
    auto const onData = [&](std::string_view data) -> Result<> {
        // One piece of the body can hold many chunks, so the context is checked before each of
        // them.
        TRY(context.check());
        auto chunk = json::decode<oaiStreamChunk>(data);
        if (!chunk)
            return {};
        if (!chunk->error.isNull())
            return reportedError(chunk->error);
        // prompt_n leaves out the tokens reused from the cache, so both are added: cache_n 900,
        // prompt_n 100 and predicted_n 50 give a usage of 1000 and 50. Without timings predicted_n
        // is 0, and a reported usage stays.
        if (auto const& timings = chunk->timings; timings.predicted_n > 0)
            chunk->usage = { timings.cache_n + timings.prompt_n, timings.predicted_n };
        onChunk(*chunk);
        return {};
    };
    http::EventStreamReader reader(options.lineLimit, { .onData = onData, .onOtherLine = checkOtherLine });

    StreamedResponse streamed;
    auto request = completionRequest(baseURL, std::move(body), options.timeout);
    request.bodyLimit = errorBodyLimit;
    // A long error page is cut to the limit; a failed send would leave errorBody empty.
    request.truncateAtLimit = true;
    request.onHeaders = [&](http::ClientResponse const& response) { streamed.status = response.status; };
    request.onBody = [&](std::string_view piece) { return streamed.status == 200 ? reader.feed(piece) : Result<>(); };

    auto const response = http::send(context, request);
    // The status stays 0 until headers arrive. After that, a failure is returned inside
    // StreamedResponse, because onChunk may already have received part of the answer.
    if (!response && streamed.status == 0)
        return fail(response.error());
    if (streamed.status != 200)
        streamed.errorBody = response ? readErrBody(*response) : "";
    else if (!response)
        streamed.readError = response.error();
    else if (auto const finished = reader.finish(); !finished)
        streamed.readError = finished.error();
    return streamed;
}

} // namespace zelvik::llmserver
