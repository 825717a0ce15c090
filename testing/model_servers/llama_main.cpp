// A fake llama-server: /health, /v1/chat/completions and /v1/embeddings below LLAMA_ARG_API_PREFIX, scripted by its
// model file (script.h).

#include "base/text.h"
#include "platform/system.h"
#include "testing/model_servers/fake_server.h"

#include <algorithm>
#include <cmath>

namespace zelvik::testing {
namespace {

using json::Array;
using json::Object;
using json::Value;

// Used for whole replies and for errors inside a stream, where the code in the body is the only
// status the client still gets.
Value errorBody(int status, std::string_view type, std::string_view message)
{
    return Object { { "error", Object { { "code", status }, { "message", message }, { "type", type } } } };
}

void sendError(http::Reply& reply, int status, std::string_view type, std::string_view message)
{
    http::writeJSON(reply, status, errorBody(status, type, message));
}

// Returns a copy, which embeddings() relies on to add an element of its own.
Array listAt(Value const& value, std::string_view key)
{
    auto const* const member = value.find(key);
    return member && member->array() ? *member->array() : Array();
}

// A missing member and one that is no boolean both count as false.
bool isTrue(Value const* value)
{
    return value && value->boolean() == true;
}

// ---- Chat

Value usage()
{
    return Object { { "prompt_tokens", 12 }, { "completion_tokens", 7 }, { "total_tokens", 19 } };
}

// The envelope shared by chunks and whole answers, which differ in the object's name. The id never
// changes, so all chunks of a stream belong together.
Value completion(std::string_view object, Array choices)
{
    return Object { { "id", "chatcmpl-fake" }, { "object", object }, { "created", 1 }, { "model", "fake" },
        { "choices", std::move(choices) } };
}

// The finish reason stays null in every chunk but the last, where streamChat() passes one.
Value deltaChunk(Object delta, Value finishReason = nullptr)
{
    Object choice { { "index", 0 }, { "delta", std::move(delta) }, { "finish_reason", std::move(finishReason) } };
    return completion("chat.completion.chunk", { std::move(choice) });
}

std::string deltaFrame(Object delta)
{
    return http::sseFrame("", json::encode(deltaChunk(std::move(delta))));
}

Object toolCall(int index, std::string_view name, std::string_view arguments)
{
    return { { "index", index }, { "id", fmt::format("call_{}", index) }, { "type", "function" },
        { "function", Object { { "name", name }, { "arguments", arguments } } } };
}

// The first fragment of a tool call has the id, the name and one character of the arguments.
std::vector<std::string> toolCallFrames(ModelStep const& step, int index)
{
    // The arguments arrive in pieces, so a client has to join them by index. For {"city":"x"} with
    // its 12 characters, the pieces have 1, 8 and 3. Empty arguments give just the first frame.
    std::string_view rest = step.toolArguments;
    auto const take = [&](std::size_t characters) {
        auto const piece = text::firstCharacters(rest, characters);
        // Advances by the size of the piece in bytes, which can exceed the number of characters
        // asked for.
        rest.remove_prefix(piece.size());
        return piece;
    };
    std::vector frames { deltaFrame({ { "tool_calls", Array { toolCall(index, step.toolName, take(1)) } } }) };
    while (!rest.empty()) {
        Object fragment { { "index", index }, { "function", Object { { "arguments", take(8) } } } };
        frames.push_back(deltaFrame({ { "tool_calls", Array { std::move(fragment) } } }));
    }
    return frames;
}

std::vector<std::string> framesOf(ModelStep const& step, int& toolCalls)
{
    std::vector<std::string> frames;
    if (!step.reasoning.empty())
        frames.push_back(deltaFrame({ { "reasoning_content", step.reasoning } }));
    if (!step.content.empty())
        frames.push_back(deltaFrame({ { "content", step.content } }));
    // value_or evaluates its argument even when the step has its own index, so toolCalls counts
    // every step with a tool. After a step with index 5, a step without one gets 1, not 0. The
    // finish reason depends on this count.
    if (!step.toolName.empty())
        std::ranges::move(toolCallFrames(step, step.toolIndex.value_or(toolCalls++)), std::back_inserter(frames));
    if (!step.data.empty())
        frames.push_back(http::sseFrame("", step.data));
    if (!step.error.empty())
        frames.push_back(http::sseFrame("", json::encode(errorBody(500, "server_error", step.error))));
    return frames;
}

std::string finishReasonOf(ModelResponse const& response, int toolCalls)
{
    // A scripted reason wins, even if it contradicts the calls that were sent.
    if (!response.finishReason.empty())
        return response.finishReason;
    return toolCalls > 0 ? "tool_calls" : "stop";
}

// Plays the steps as chunks: a role chunk, the frames of each step, a chunk with the finish
// reason, the usage if wanted, and the end marker. Any failing write or wait returns at once, so a
// client that leaves stops the script.
Result<> streamChat(Context const& context, ModelResponse const& response, bool withUsage, http::Reply& reply)
{
    reply.headers.set("Content-Type", "text/event-stream");
    TRY(reply.begin(200));
    TRY(reply.write(deltaFrame({ { "role", "assistant" }, { "content", nullptr } })));
    int toolCalls = 0;
    for (auto const& step : response.steps) {
        // Built once per step, outside the repetition, so a repeated tool call keeps its index and
        // is counted once.
        auto const frames = framesOf(step, toolCalls);
        for (int i = 0; i < step.repeat; ++i) {
            TRY(beginStep(context, step));
            for (auto const& frame : frames)
                TRY(reply.write(frame));
            TRY(endStep(context, step));
        }
        // An error is the last thing in the stream: no finish reason, usage or end marker follows
        // it.
        if (!step.error.empty())
            return {};
    }
    auto last = deltaChunk({}, finishReasonOf(response, toolCalls));
    // Sits beside the choices, not inside them. cache_n and prompt_n add up to the 12 prompt
    // tokens of usage(), and predicted_n equals its 7 completion tokens, so both sources agree.
    last["timings"] = Object { { "cache_n", 4 }, { "prompt_n", 8 }, { "predicted_n", 7 } };
    TRY(http::writeSSE(reply, "", json::encode(last)));
    // The usage has a chunk of its own with an empty list of choices, as in OpenAI's API, so
    // clients can't assume that a first choice exists.
    if (withUsage) {
        auto chunk = completion("chat.completion.chunk", {});
        chunk["usage"] = usage();
        TRY(http::writeSSE(reply, "", json::encode(chunk)));
    }
    return http::writeSSE(reply, "", "[DONE]");
}

Result<> sendChat(Context const& context, ModelResponse const& response, http::Reply& reply)
{
    // All steps are played before anything is sent, so the client waits through every pause. If
    // one fails, the function returns without a reply. Of a step's outputs, only the content and
    // the tool call appear in this form.
    Value message = Object { { "role", "assistant" }, { "content", TRY(runSteps(context, response)) } };
    int toolCalls = 0;
    for (auto const& step : response.steps) {
        // The list of calls comes into being with the first push, so a plain answer has no such
        // member. A repeated step adds its call once.
        if (!step.toolName.empty())
            message["tool_calls"].push(
                toolCall(step.toolIndex.value_or(toolCalls++), step.toolName, step.toolArguments));
    }
    Object choice { { "index", 0 }, { "message", message }, { "finish_reason", finishReasonOf(response, toolCalls) } };
    auto body = completion("chat.completion", { std::move(choice) });
    body["usage"] = usage();
    http::writeJSON(reply, 200, body);
    return {};
}

// Looks at the calls of earlier turns that the client sends back. Their arguments are JSON inside
// a string, so the body can decode well while they don't.
bool hasMalformedToolArguments(Value const& body)
{
    for (auto const& message : listAt(body, "messages")) {
        for (auto const& call : listAt(message, "tool_calls")) {
            if (auto const* const function = call.find("function");
                function && !json::decode(function->textAt("arguments")))
                return true;
        }
    }
    return false;
}

ModelResponse defaultChat()
{
    ModelResponse response;
    // One step per word, so that a streamed default answer has several chunks. Every word but the
    // first carries the space before it: "a b c" becomes "a", " b" and " c", which join to the
    // original text.
    for (auto const word : text::split(defaultModelAnswer, ' '))
        response.steps.push_back({ .content = fmt::format("{}{}", response.steps.empty() ? "" : " ", word) });
    return response;
}

// ---- Embeddings

// Counts the first four letters of each word, so texts with common words or word stems get similar vectors.
Array embed(std::string_view input)
{
    std::vector<double> counts(256);
    // Without this, such a text would have a length of 0 and the division below would give no
    // numbers. With it, the text gets 1 in the first place and 0 elsewhere.
    counts[0] = 0.01; // no zero vector for a text without words
    auto words = text::toLower(input);
    // Bytes from 0x80 up are parts of UTF-8 characters and stay, so words with other letters
    // aren't torn apart. ASCII punctuation separates words: "don't" becomes "don" and "t".
    std::ranges::replace_if(
        words, [](unsigned char c) { return c < 0x80 && !std::isalnum(c); }, ' ');
    for (auto const word : text::split(words, ' ')) {
        // "kettle" and "kettles" both count as "kett". The four are bytes, and different stems may
        // share a place because the hash is reduced to 256. Neighbouring spaces yield empty words,
        // which are skipped.
        if (!word.empty())
            counts[std::hash<std::string_view>()(word.substr(0, 4)) % counts.size()] += 1;
    }
    double squares = 0;
    for (double const count : counts)
        squares += count * count;
    // Dividing by the length gives a unit vector, so a long text and a short one with the same mix
    // of words come out nearly equal, and a dot product is the cosine of the angle.
    Array vector;
    for (double const count : counts)
        vector.emplace_back(count / std::sqrt(squares));
    return vector;
}

// The handler that FakeServer::serve() runs for each request. It keeps nothing that changes; the
// script's position and the records live in the server it refers to.
class FakeLlama {
public:
    explicit FakeLlama(FakeServer& server)
        : server_(server)
    {
    }

    void operator()(http::Request& request, http::Reply& reply) const
    {
        // Comes first, so /health reports loading as well. Requests refused here, or by the checks
        // below, aren't recorded and use up no response.
        if (!server_.isReady())
            return sendError(reply, 503, "unavailable_error", "Loading model");
        // Precedes the prefix check, so a GET for any path succeeds once the server is ready.
        if (request.method == "GET" && server_.script().answersAnyGet)
            return reply.send(200, "ok");
        if (!request.path.starts_with(prefix_))
            return sendError(reply, 404, "not_found_error", "File Not Found");
        // Everything after this, the record included, sees the path without its prefix: with
        // "/llama", "/llama/v1/embeddings" becomes "/v1/embeddings". An empty prefix matches every
        // path and removes nothing.
        request.path.erase(0, prefix_.size());
        if (request.path == "/health")
            return http::writeJSON(reply, 200, Object { { "status", "ok" } });
        if (request.method != "POST" || !text::isOneOf(request.path, { "/v1/chat/completions", "/v1/embeddings" }))
            return sendError(reply, 404, "not_found_error", "File Not Found");
        auto const body = http::readJSON(request);
        if (!body)
            return sendError(reply, 500, "server_error", body.error().text());

        auto const scripted = server_.record({ request.path, *body });
        // A response with its own status or body replaces the endpoint's usual output. Its steps
        // still run for their pauses, hangs and crashes, but their content is dropped, and nothing
        // is sent if they fail.
        if (scripted && hasOwnBody(*scripted)) {
            if (runSteps(request.context, *scripted))
                reply.send(scripted->status, scripted->body);
        } else if (request.path == "/v1/chat/completions") {
            // The steps are left to chat(), which plays them while it streams. Running them here
            // too would play them twice.
            chat(request.context, *body, scripted ? *scripted : defaultChat(), reply);
        } else if (!scripted || runSteps(request.context, *scripted)) {
            // For embeddings a scripted response only affects the timing; the vectors are computed
            // from the input.
            embeddings(*body, reply);
        }
    }

private:
    // Sends the error if it does.
    bool overflowsContext(std::string_view input, http::Reply& reply) const
    {
        // The limit is in bytes. The script's own value wins; otherwise --ctx-size counts as
        // tokens of 4 bytes, so 2048 allows 8192 bytes. Without either, the limit is 0 and nothing
        // overflows.
        auto limit = server_.script().contextBytes;
        if (limit == 0)
            limit = 4 * std::strtoul(server_.flagValue("--ctx-size").c_str(), nullptr, 10);
        if (limit == 0 || input.size() <= limit)
            return false;
        auto body = errorBody(400, "exceed_context_size_error", "the request exceeds the available context size");
        // Converted back to tokens at the same rate: 10000 bytes against a limit of 8192 report
        // 2500 and 2048.
        body["error"]["n_prompt_tokens"] = input.size() / 4;
        body["error"]["n_ctx"] = limit / 4;
        http::writeJSON(reply, 400, body);
        return true;
    }

    void chat(Context const& context, Value const& body, ModelResponse const& response, http::Reply& reply) const
    {
        if (hasMalformedToolArguments(body))
            return sendError(reply, 500, "server_error", "Failed to parse tool call arguments as JSON");
        // Measures the encoded list, so roles, quotes and tool calls take up context as well as
        // the texts.
        if (overflowsContext(json::encode(listAt(body, "messages")), reply))
            return;
        // May be null, so it is tested before include_usage is looked up. It matters only to a
        // streamed answer.
        auto const* const options = body.find("stream_options");
        if (isTrue(body.find("stream")))
            (void)streamChat(context, response, options && isTrue(options->find("include_usage")), reply);
        else
            (void)sendChat(context, response, reply);
    }

    void embeddings(Value const& body, http::Reply& reply) const
    {
        if (!server_.hasFlag("--embedding"))
            return sendError(reply, 501, "not_supported_error", "This server does not support embeddings");
        // The input may be a list or a single text. The text is wrapped in a list here, so the
        // loop below handles both.
        auto inputs = listAt(body, "input");
        if (inputs.empty())
            inputs.emplace_back(body.textAt("input"));
        auto const& failingText = server_.script().failingText;
        // Collected completely before anything is sent, so one bad input turns the whole request
        // into a single error.
        Array data;
        for (auto const& input : inputs) {
            if (!input.text() || input.text()->empty())
                return sendError(reply, 400, "invalid_request_error", "Input content cannot be empty");
            // Each input is measured by itself; their sum may exceed the limit.
            if (overflowsContext(*input.text(), reply))
                return;
            if (!failingText.empty() && input.text()->contains(failingText))
                return sendError(reply, 500, "server_error", "Compute error");
            // The index is the size before the push, which is the input's position in the request.
            data.push_back(
                Object { { "object", "embedding" }, { "index", data.size() }, { "embedding", embed(*input.text()) } });
        }
        http::writeJSON(reply, 200, Object { { "object", "list" }, { "data", std::move(data) } });
    }

    // A reference, since the server's mutex can't be copied and all requests must share one count.
    // It also lets the const call operator use record(), which changes the server.
    FakeServer& server_;
    std::string const prefix_ = environment("LLAMA_ARG_API_PREFIX");
};

} // namespace
} // namespace zelvik::testing

int main(int count, char** arguments)
{
    zelvik::testing::FakeServer server(count, arguments, "-m");
    // serve() never returns, so the server outlives the handler that refers to it.
    server.serve(zelvik::testing::FakeLlama(server));
}
