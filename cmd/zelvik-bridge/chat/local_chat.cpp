/*
 * Takes a chat request to an answer in two steps. prepareTurn checks the request, starts the
 * model's server and assembles the input; streamAnswer or bufferAnswer then runs the tool loop on
 * the resulting turn. Both try again without tools if the model refuses them, and return any other
 * error as it is.
 */
#include "chat/local_chat.h"

namespace zelvik::chat {

namespace {

constexpr std::int64_t defaultMaxTurns = 5;

} // namespace

Result<ChatTurn> LocalChat::prepareTurn(Context const& context, ChatRequest const& request)
{
    auto const settings = config_.snapshot();
    if (request.model.empty())
        return fail(Error("model field required", errInvalidRequest));
    if (settings.local_models_disabled)
        return fail(errModelsDisabled);
    // Comes after the cheap checks, so a request without a model or on a device with local models
    // disabled starts no server. The endpoint's ModelID is also needed below to look up tool
    // support.
    auto const endpoint = TRY(startServer(context, request.model));
    auto messages = extractMessages(request.messages);
    if (!messages)
        return fail(Error("parse messages: " + messages.error().text(), errInvalidRequest));

    bool const useTools = models_.toolSupport.modelSupportsTools(endpoint.ModelID);
    auto assembled = grounding_.assembleMessages(context, *messages, useTools, request.disable_grounding);
    return ChatTurn {
        .endpoint = endpoint,
        .input = { .baseURL = endpoint.BaseURL,
            .model = endpoint.ModelID,
            .messages = std::move(assembled.messages),
            .tools = useTools ? tools_.openAIToolSchemas(context) : json::Array(),
            .maxTurns = settings.max_tool_turns < 1 ? defaultMaxTurns : settings.max_tool_turns },
        .sources = std::move(assembled.sources),
        .origMessages = *std::move(messages),
        .disableGrounding = request.disable_grounding,
    };
}

Result<llmserver::Endpoint> LocalChat::startServer(Context const& context, std::string const& modelID)
{
    auto const model = models_.findInstalledModel(modelID);
    // Keeps the text of the error but gives it the kind that callers can tell apart.
    if (!model)
        return fail(Error(model.error().text(), errUnknownModel));
    auto endpoint = models_.ensureRunning(context, *model, llmserver::serverMode::Chat);
    if (!endpoint && endpoint.error().is(llmserver::errShuttingDown))
        return fail(errManagerUnavailable);
    return within("spawn llama-server", std::move(endpoint));
}

Result<> LocalChat::streamAnswer(
    Context const& context, ChatTurn const& turn, FrameWriter const& write, Fallback fallback)
{
    auto const first = runToolLoop(context, tools_, turn.input, write, log_);
    if (first || !first.error().is(toolUnsupportedError))
        return first;

    auto& fallbackLog = fallback == Fallback::Logged ? log_ : silentLog();
    fallbackLog("{} lacks tool support; degrading to grounding-only", turn.input.model);
    auto input = withoutTools(turn.input);
    // Assembled anew because the first system message was made for a model with tools: this one
    // drops the tool guide and has longer excerpts in place of snippets.
    auto assembled = grounding_.assembleMessages(context, turn.origMessages, false, turn.disableGrounding);
    input.messages = std::move(assembled.messages);
    // Written before the second loop starts, so that the client has the sources ahead of the text.
    if (!assembled.sources.empty())
        write(groundingSourcesFrame(assembled.sources));
    auto const second = runToolLoop(context, tools_, std::move(input), write, log_);
    if (!second)
        fallbackLog("degraded stream failed: {}", second.error().text());
    return second;
}

Result<std::string> LocalChat::bufferAnswer(Context const& context, ChatTurn const& turn)
{
    auto first = runChatBuffered(context, tools_, turn.input);
    if (first || !first.error().is(toolUnsupportedError))
        return first;
    return runChatBuffered(context, tools_, withoutTools(turn.input));
}

// Also remembers the refusal.
LoopInput LocalChat::withoutTools(LoopInput refused)
{
    // Stored under the ModelID that prepareTurn asks about, so the next turn starts without tools.
    models_.toolSupport.setModelToolSupport(refused.model, false);
    refused.tools.clear();
    return refused;
}

} // namespace zelvik::chat
