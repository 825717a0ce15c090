#include "chat/tool_loop.h"

#include "base/text.h"
#include "chat/tool_calls.h"
#include "generation/frames.h"

namespace zelvik::chat {

namespace {

constexpr char noResponseText[] = "No response was generated. Please try again.";

std::string requestBody(LoopInput const& input, bool stream)
{
    json::Object body { { "model", input.model }, { "stream", stream },
        { "messages", json::Array(input.messages.begin(), input.messages.end()) } };
    if (!input.tools.empty())
        body.emplace("tools", input.tools);
    return json::encode(body);
}

// For a status other than 200. A prompt that is too long says nothing about the model's support for tools.
std::unexpected<Error> rejection(int status, std::string_view errorBody, bool firstRequestWithTools)
{
    if (llmserver::isContextOverflow(errorBody))
        return fail(llmserver::errTextTooLong);
    if (!firstRequestWithTools)
        return fail("llama-server HTTP {}: {}", status, errorBody);
    return fail(
        Error(fmt::format("model does not support tools (HTTP {}): {}", status, errorBody), toolUnsupportedError));
}

struct StreamedTurn {
    Result<llmserver::StreamedResponse> response;
    std::string text;
    std::vector<oaiToolCall> toolCalls; // in the order of their indexes

    bool isCutOff = false;

    bool accepted() const { return response && response->status == 200; }
    bool isTooLong() const { return response && llmserver::isContextOverflow(response->errorBody); }

    // For the log; empty if the turn is complete.
    std::string failure() const
    {
        if (!response)
            return "request failed: " + response.error().text();
        if (response->status != 200)
            return fmt::format("HTTP {}: {}", response->status, response->errorBody);
        return response->readError ? "stream error: " + response->readError->text() : "";
    }
};

void addFragment(oaiToolCall& call, llmserver::oaiStreamChunk::ToolCallFragment const& fragment)
{
    if (!fragment.id.empty())
        call.id = fragment.id;
    if (!fragment.function.name.empty())
        call.function.name = fragment.function.name;
    call.function.arguments += fragment.function.arguments;
}

class StreamedLoop {
public:
    StreamedLoop(
        Context const& context, mcp::ToolCatalogue const& tools, LoopInput input, FrameWriter const& write, Log& log)
        : context_(context)
        , tools_(tools)
        , input_(std::move(input))
        , write_(write)
        , log_(log)
    {
    }

    Result<> run()
    {
        auto turn = streamTurn();
        if (!turn.response)
            return fail(turn.response.error().within("llama-server"));
        if (!turn.accepted())
            return rejection(turn.response->status, turn.response->errorBody, !input_.tools.empty());

        for (std::int64_t counter = 0;; ++counter) {
            if (auto const failure = turn.failure(); !failure.empty()) {
                log_("tool-loop turn {} {}", counter, failure);
                endAfterFailure(turn);
            } else if (turn.toolCalls.empty()) {
                end();
            } else if (counter >= input_.maxTurns) {
                streamFinalAnswer();
            } else {
                runTools(turn);
                turn = streamTurn();
                continue;
            }
            return {};
        }
    }

private:
    StreamedTurn streamTurn()
    {
        auto turn = streamOnce();
        while (turn.response) {
            auto const overflow = llmserver::contextOverflow(turn.response->errorBody);
            if (!overflow || !shortenToolResults(input_.messages, *overflow))
                break;
            turn = streamOnce();
        }
        if (turn.isCutOff && turn.toolCalls.empty())
            writeOutput(generation::contentChunkFrame(llmserver::cutOffNote));
        return turn;
    }

    StreamedTurn streamOnce()
    {
        StreamedTurn turn;
        std::map<std::int64_t, oaiToolCall> callsByIndex;
        auto const onChunk = [&](llmserver::oaiStreamChunk const& chunk) {
            if (chunk.choices.empty())
                return;
            turn.isCutOff |= chunk.choices.front().finish_reason == "length";
            auto const& delta = chunk.choices.front().delta;
            if (!delta.content.empty()) {
                turn.text += delta.content;
                writeOutput(generation::contentChunkFrame(delta.content));
            }
            for (auto const& fragment : delta.tool_calls)
                addFragment(callsByIndex[fragment.index], fragment);
        };
        turn.response = llmserver::streamLLM(context_, input_.baseURL, requestBody(input_, true), onChunk);
        for (auto& [index, call] : callsByIndex)
            turn.toolCalls.push_back(std::move(call));
        return turn;
    }

    void runTools(StreamedTurn const& turn)
    {
        input_.messages.push_back(assistantToolCallMessage(turn.text, turn.toolCalls).raw());
        for (auto const& call : turn.toolCalls) {
            emitToolStatus(call.function.name, "executing");
            auto outcome = runOneTool(context_, tools_, call.function);
            if (!outcome.editProposal.empty())
                writeOutput(http::sseFrame("edit_proposal", outcome.editProposal));
            if (!outcome.generatedArtifact.empty())
                writeOutput(http::sseFrame("generated_artifact", outcome.generatedArtifact));
            emitToolStatus(call.function.name, "complete");
            input_.messages.push_back(toolResultMessage(call, std::move(outcome.text)).raw());
        }
    }

    // The calls of the last turn are dropped, and the model has to answer without tools.
    void streamFinalAnswer()
    {
        input_.tools.clear();
        auto const turn = streamTurn();
        if (auto const failure = turn.failure(); !failure.empty()) {
            log_("tool-loop final-answer {}", failure);
            if (turn.accepted() || turn.isTooLong())
                return endAfterFailure(turn);
        }
        end();
    }

    void emitToolStatus(std::string_view name, std::string_view status) const
    {
        write_(http::sseFrame("tool_call", json::encode(json::Object { { "name", name }, { "status", status } })));
    }

    void writeOutput(std::string frame)
    {
        sentOutput_ = true;
        write_(std::move(frame));
    }

    void end() const
    {
        if (!sentOutput_ && !context_.ended())
            write_(generation::contentChunkFrame(noResponseText));
        write_(generation::doneFrame);
    }

    void endAfterFailure(StreamedTurn const& turn) const
    {
        if (context_.ended())
            return;
        if (turn.isTooLong())
            write_(generation::errorFrame(llmserver::errTextTooLong.message()));
        write_(generation::doneFrame);
    }

    Context const& context_;
    mcp::ToolCatalogue const& tools_;
    LoopInput input_;
    FrameWriter const& write_;
    Log& log_;
    bool sentOutput_ = false; // text, an edit proposal or an artifact
};

struct BufferedCompletion {
    struct Choice {
        oaiMessage message;
        std::string finish_reason;
        static constexpr auto fields = json::fields(
            json::field("message", &Choice::message), json::field("finish_reason", &Choice::finish_reason));
    };

    std::vector<Choice> choices;
    static constexpr auto fields = json::fields(json::field("choices", &BufferedCompletion::choices));
};

Result<oaiMessage> requestBufferedTurn(Context const& context, LoopInput& input, bool first)
{
    auto const request
        = [&] { return within("llama-server", llmserver::postLLM(context, input.baseURL, requestBody(input, false))); };
    auto response = TRY(request());
    while (auto const overflow = llmserver::contextOverflow(response.status == 200 ? "" : response.body)) {
        if (!shortenToolResults(input.messages, *overflow))
            break;
        response = TRY(request());
    }
    if (response.status != 200)
        return rejection(response.status, llmserver::readErrBody(response), first && !input.tools.empty());
    auto completion = json::decode<BufferedCompletion>(response.body);
    if (!completion || completion->choices.empty())
        return fail("llama-server: malformed completion");
    auto& [message, finishReason] = completion->choices.front();
    if (finishReason == "length" && message.tool_calls.empty())
        message.content += llmserver::cutOffNote;
    return std::move(message);
}

} // namespace

Result<> runToolLoop(
    Context const& context, mcp::ToolCatalogue const& tools, LoopInput input, FrameWriter const& write, Log& log)
{
    return StreamedLoop(context, tools, std::move(input), write, log).run();
}

Result<std::string> runChatBuffered(Context const& context, mcp::ToolCatalogue const& tools, LoopInput input)
{
    for (std::int64_t counter = 0;; ++counter) {
        auto const message = TRY(requestBufferedTurn(context, input, counter == 0));
        if (message.tool_calls.empty() || counter >= input.maxTurns)
            return text::isBlank(message.content) ? noResponseText : message.content;
        input.messages.push_back(assistantToolCallMessage(message.content, message.tool_calls).raw());
        for (auto const& call : message.tool_calls)
            input.messages.push_back(toolResultMessage(call, runOneTool(context, tools, call.function).text).raw());
    }
}

} // namespace zelvik::chat
