#include "agentchat/agentchat.h"

#include "agentchat/chat_request.h"
#include "agentchat/prompt_diagnostics.h"
#include "agentcli/chat_workspace.h"
#include "base/crypto.h"
#include "base/text.h"
#include "generation/client_stream.h"
#include "opencode/engine_backend.h"
#include "toolcontext/conversation_id.h"
#include "toolcontext/instructions.h"

#include <algorithm>

namespace zelvik::agentchat {
namespace {

constexpr std::size_t frameCapacity = 1 << 16; // Claude Code prints a long answer at once, a frame for each line

constexpr opencode::SealedKeyErrors openRouterErrors {
    .incomplete = "OpenRouter execution credential is incomplete",
    .noDeviceKey = "this agent cannot open the OpenRouter execution credential",
    .notOpened = "could not open the OpenRouter execution credential",
    .empty = "the OpenRouter execution credential is empty",
    .logged = "openrouter: could not unseal the delivered key",
};

std::unexpected<Error> refuse(int status, std::string message)
{
    return fail(Error(std::move(message), Cause::HttpStatus, status));
}

template <class T>
Result<T> orRefuse(Result<T> result, int status = 400)
{
    if (!result)
        return refuse(status, result.error().text());
    return result;
}

Result<launch::openRouterOverride> resolveOpenRouterOverride(
    runs::codeAgentChatRequest const& request, Keypair const* sealKey, Log& log)
{
    if (text::isBlank(request.OpenRouterBaseURL) && text::isBlank(request.OpenRouterSealedKey))
        return launch::openRouterOverride();
    return opencode::unsealOpenRouter(
        { request.OpenRouterBaseURL, request.OpenRouterModel, request.OpenRouterSealedKey }, sealKey, log,
        openRouterErrors);
}

} // namespace

AgentChat::AgentChat(Dependencies with)
    : with_(with)
    , turnServices_ { with.launcher, with.sessions, with.nonces, with.generation.answers, with.log, with.diagnostics,
        with.clock, running_.context() }
    , editProposals_(with.generation.registry)
    , tasks_(running_.context(), with.log)
{
}

void AgentChat::registerRoutes(api::RouteTable& routes)
{
    routes.add({ "/code-agent/chat", api::Guard::localClient(), api::Profile::All,
        std::bind_front(&AgentChat::handleCodeAgentChat, this) });
    editProposals_.registerRoutes(routes);
}

void AgentChat::stop()
{
    running_.cancel();
    tasks_.join(std::chrono::seconds(3));
}

void AgentChat::handleCodeAgentChat(http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "POST"))
        return;
    auto chat = http::readJSON<runs::codeAgentChatRequest>(request);
    if (!chat)
        return http::writeError(reply, 400, "bad JSON: " + chat.error().text());
    auto const answer = start(request.context, *std::move(chat));
    if (!answer)
        return http::writeError(reply, answer.error().code(), answer.error().text());

    reply.headers.set("X-Zelvik-Conversation-Id", answer->conversationID);
    if (toolcontext::isCloudConversationID(answer->conversationID))
        reply.headers.set("X-Zelvik-Bridge-Owns-Persistence", "1");
    if (http::beginEventStream(reply))
        generation::forwardSubscription(request.context, answer->frames, reply);
}

Result<AgentChat::Answer> AgentChat::start(Context const& context, runs::codeAgentChatRequest request)
{
    TRY(orRefuse(applyChatExecution(request)));
    TRY(orRefuse(checkChatRequest(request)));
    if (!with_.launcher.resolveCLILaunch(context, request.Cli).found)
        return refuse(400, launch::cliNotFoundMessage(request.Cli));
    auto const turn = std::make_shared<ChatTurn>(TRY(prepareTurn(std::move(request))));
    preparePrompt(context, *turn);

    auto const stop = std::make_shared<Cancellation>(Context::background().withTimeout(with_.timeLimit));
    turn->cancel = [stop] { stop->cancel(); };
    auto const& cli = turn->request.Cli;
    auto const& conversationID = turn->request.ConversationID;
    if (!turn->nonce.text.empty())
        with_.nonces.issue(conversationID, turn->nonce);
    auto const generation = with_.generation.registry.registerGeneration(conversationID, "cli:" + cli, turn->cancel);
    Answer answer { conversationID, generation->subscribe(frameCapacity) }; // before anything can be missed

    auto work = [this, turn, stop, generation](Context const& untilShutdown) {
        OnCancel const onShutdown(untilShutdown, turn->cancel);
        runCodeAgentChat(stop->context(), turnServices_, *turn, generation);
    };
    if (!tasks_.start("chat on " + cli, std::move(work))) {
        with_.nonces.releaseLocalToolNonce(conversationID, turn->nonce);
        generation->finish(fail("the bridge is stopping"));
        return refuse(503, "the bridge is stopping");
    }
    return answer;
}

Result<ChatTurn> AgentChat::prepareTurn(runs::codeAgentChatRequest request) const
{
    auto folder = TRY(orRefuse(within("prepare workspace", agentcli::chatCLIWorkspace(with_.config)), 500));
    auto openRouter = TRY(orRefuse(resolveOpenRouterOverride(request, with_.sealKey, with_.log)));
    auto subscription = TRY(orRefuse(launch::prepareSubscriptionEnvironment(
        request.Cli, request.SubscriptionCredentialType, request.SubscriptionSealedCredential, with_.sealKey)));

    auto const wanted = request.isCompletionMode() ? "" : text::trim(request.ConversationID);
    request.ConversationID = wanted.empty() ? "cli-chat-" + generation::newClientMsgID() : std::string(wanted);
    auto const sessionKey = cliChatSessionKey(request.ConversationID, request);
    auto nonce = isBuilderWork(request) ? toolcontext::newLocalToolNonce() : toolcontext::ToolNonce();
    return ChatTurn {
        .request = std::move(request),
        .folder = std::move(folder),
        .openRouter = std::move(openRouter),
        .subscription = std::move(subscription),
        .nonce = std::move(nonce),
        .sessionKey = sessionKey,
        .resumedSession = with_.sessions.get(sessionKey),
    };
}

void AgentChat::preparePrompt(Context const& context, ChatTurn& turn) const
{
    auto const& request = turn.request;
    auto [prompt, sizes]
        = renderCLIChatPromptWithDiagnostics(context, with_.grounding, request.Messages, request.DisableGrounding);
    bool const resumes = !turn.resumedSession.empty();
    if (resumes)
        prompt = cliChatResumePrompt(request);
    else if (isBuilderWork(request))
        prompt = fmt::format("{}\n\n{}", toolcontext::localBuilderInstruction(request.Feature), prompt);
    sizes.PromptBytes = prompt.size();
    sizes.PromptSHA256 = crypto::sha256Hex(prompt);
    turn.prompt = std::move(prompt);

    auto const config = with_.config.snapshot();
    auto const installed = skills::cliManagedSkills(skills::companionFolder(), config.api_base, config.tenant_id);
    auto const historical = std::ranges::count_if(request.Images, &runs::codeAgentChatImage::Historical);
    with_.log("[code-agent] cli chat prompt: {} model={} reasoning={} resumed={} images={} current_images={} "
              "historical_images={} image_base64_bytes={}",
        formatCLIChatPromptDiagnostics(
            request.Cli, request.ConversationID, sizes, with_.skills.snapshot().alwaysOn, installed),
        text::quote(request.Model), text::quote(request.ReasoningEffort), resumes, request.Images.size(),
        std::ssize(request.Images) - historical, historical, encodedBytes(request.Images));
}

} // namespace zelvik::agentchat
