#include "services/airuntime/adapters/codex/codex_adapter.h"

#include "base/text.h"
#include "services/airuntime/adapters/codex/event_data.h"
#include "services/airuntime/adapters/codex/message_router.h"
#include "services/airuntime/adapters/codex/models.h"

#include <charconv>

namespace zelvik::airuntime::codex {

using namespace airuntimeprotocol;
using namespace std::chrono_literals;
using json::Object;

namespace {

// A text that is no number counts as 0.
std::int64_t protocolMajor(std::string_view version)
{
    version = text::trim(version);
    if (version.starts_with('v'))
        version.remove_prefix(1);
    auto const digits = version.substr(0, version.find('.'));
    std::int64_t major = 0;
    auto const [end, error] = std::from_chars(digits.begin(), digits.end(), major);
    return error == std::errc() && end == digits.end() ? major : 0;
}

bool isTerminal(Turn const& turn)
{
    return text::isOneOf(
        text::toLower(text::trim(turn.status)), { "failed", "canceled", "cancelled", "completed", "interrupted" });
}

class CodexAdapter final : public Adapter {
public:
    CodexAdapter(Config config, Context const& lifetime, Clock& clock, Log& log)
        : config_(std::move(config))
        , clock_(clock)
        , lifetime_(lifetime)
        , connection_(std::move(config_.Transport), "Codex request failed")
        , router_(connection_, config_.Diagnostic)
        , catalogue_(config_.Instance)
        , tasks_(lifetime_.context(), log)
    {
        tasks_.start("codex messages", [this](Context const& context) {
            connection_.readMessages([this](RPCMessage const& message) { router_.receive(message); });
            for (auto const& session : router_.sessions()) {
                if (!context.ended())
                    session->completeWithError("Codex request failed");
                router_.remove(session);
            }
        });
    }

    ~CodexAdapter() override { (void)Close(); }

    Result<ProviderInstance> Describe(Context const& context) override
    {
        TRY(initialize(context));
        auto const reply = TRY(connection_.call(context, "model/list", Object { { "includeHidden", false } }));
        auto models = parseModels(reply.text);
        if (!models)
            return fail(connection_.sanitizeError(models.error()));
        auto instance = config_.Instance;
        auto const now = clock_.now();
        instance.Models = std::move(models->list);
        instance.Capabilities.ImageInput |= models->readImages;
        instance.Health.State = "ready";
        instance.Health.CheckedAt = now;
        instance.Catalogue = { .Known = true, .LastSuccessfulAt = now, .LastAttemptAt = now };
        std::lock_guard lock(mutex_);
        return catalogue_ = std::move(instance);
    }

    Result<SessionHandle> Start(Context const& context, ExecutionRequest const& request) override
    {
        return start(context, request, "");
    }

    Result<SessionHandle> Resume(Context const& context, ExecutionRequest const& request) override
    {
        if (text::isBlank(request.ResumeCursor))
            return fail("Codex resume cursor is required");
        return start(context, request, request.ResumeCursor);
    }

    Result<> Steer(Context const& context, std::string_view segmentId, std::string_view input) override
    {
        auto const session = TRY(router_.find(segmentId));
        if (text::isBlank(input))
            return fail("Codex steer input is required");
        TRY(connection_.call(context, "turn/steer",
            Object { { "threadId", session->threadId() }, { "expectedTurnId", session->turnId() },
                { "input", json::Array { textInput(std::string(input)) } } }));
        return {};
    }

    Result<> Interrupt(Context const& context, std::string_view segmentId) override
    {
        auto const session = TRY(router_.find(segmentId));
        TRY(interruptTurn(context, *session));
        session->complete({ .status = "interrupted" });
        router_.remove(session);
        return {};
    }

    Result<> Stop(Context const& context, std::string_view segmentId) override
    {
        auto const session = router_.find(segmentId).value_or(nullptr);
        if (!session)
            return {};
        if (session->context().ended()) { // supervise() is already interrupting the turn
            session->waitUntilClosed(context);
            return {};
        }
        auto const interrupted = interruptTurn(context, *session);
        if (interrupted)
            session->complete({ .status = "interrupted" });
        router_.remove(session);
        return interrupted;
    }

    Result<> ResolveApproval(Context const&, std::string_view segmentId, ApprovalResolution const& resolution) override
    {
        return resolve(segmentId, resolution.RequestID, InteractionKind::Approval,
            [&](PendingRequest const& request) { return approvalResponse(request, resolution); });
    }

    Result<> ResolveQuestion(Context const&, std::string_view segmentId, QuestionResolution const& resolution) override
    {
        return resolve(segmentId, resolution.RequestID, InteractionKind::Question,
            [&](PendingRequest const&) -> Result<json::Value> { return questionResponse(resolution); });
    }

    Result<> Close() override
    {
        lifetime_.cancel();
        connection_.close();
        for (auto const& session : router_.sessions())
            router_.remove(session);
        return {};
    }

private:
    // The first caller does it. Its outcome is final.
    Result<> initialize(Context const& context)
    {
        std::call_once(initialized_, [&] { initializeResult_ = handshake(context); });
        return initializeResult_;
    }

    Result<> handshake(Context const& context)
    {
        auto const reply = TRY(connection_.call<InitializeResponse>(context, "initialize",
            Object {
                { "clientInfo",
                    Object { { "name", config_.ClientName }, { "title", config_.ClientTitle },
                        { "version", config_.ClientVersion } } },
                { "capabilities", Object { { "experimentalApi", true } } },
            }));
        if (protocolMajor(reply.protocolVersion) > config_.SupportedProtocolMajor)
            return fail("Codex app-server protocol {} is newer than supported major {}",
                text::firstBytes(sanitize(reply.protocolVersion), 40), config_.SupportedProtocolMajor);
        return connection_.notify("initialized", Object());
    }

    // Without a thread id, the turn gets a new thread.
    Result<SessionHandle> start(Context const& context, ExecutionRequest const& original, std::string const& threadId)
    {
        std::unique_lock lock(mutex_);
        auto const catalogue = catalogue_;
        lock.unlock();
        auto const request = TRY(original.ResolveModelControls(catalogue));
        TRY(request.Validate(config_.Instance.Capabilities));
        if (request.PermissionPosture == "ask" && request.WorkspaceAccess != "read-only")
            return fail("Codex Supervised is unavailable because approved actions may not complete reliably; choose "
                        "Read-only, Auto-accept edits, Auto, or Full access");
        TRY(initialize(context));

        auto const session = TRY(openThread(context, request, threadId));
        if (auto const previous = router_.add(session)) {
            previous->cancel();
            previous->waitUntilClosed(context);
        }
        // The task also ends a turn whose caller gives up before Codex has replied.
        if (!tasks_.start("codex turn", [=, this](Context const& owner) { supervise(owner, session); })) {
            router_.remove(session);
            return fail("Codex request failed");
        }
        if (auto const started = startTurn(context, *session, request); !started) {
            if (!context.ended())
                router_.remove(session);
            return fail(started.error());
        }
        router_.log("codex_turn_bound resume={} thread={} turn={}", !threadId.empty(), text::quote(session->threadId()),
            text::quote(session->turnId()));
        return SessionHandle { session->threadId(), session->takeStream() };
    }

    Result<std::shared_ptr<Session>> openThread(
        Context const& context, ExecutionRequest const& request, std::string const& threadId)
    {
        ThreadConfig settings;
        if (config_.ThreadSettings) {
            auto resolved = config_.ThreadSettings(context, request);
            if (!resolved)
                return fail(connection_.sanitizeError(resolved.error()));
            settings = *std::move(resolved);
        }
        auto params = threadParams(request, config_.WorkingDirectory, std::move(settings.Values));
        auto const opened = [&]() -> Result<std::string> {
            if (!threadId.empty()) {
                // A thread that is still loaded would keep the settings of its last turn.
                (void)connection_.call(context, "thread/unsubscribe", Object { { "threadId", threadId } });
                params.emplace("threadId", threadId);
            }
            auto const reply = TRY(connection_.call<ThreadResponse>(
                context, threadId.empty() ? "thread/start" : "thread/resume", std::move(params)));
            if (text::isBlank(reply.thread.id))
                return fail("Codex returned an empty thread identifier");
            return std::string(text::trim(reply.thread.id));
        }();
        auto prefix = randomEventIdPrefix("codex");
        if (!opened || !prefix) {
            if (settings.CleanUp)
                settings.CleanUp();
            return fail(opened ? prefix.error() : opened.error());
        }
        return std::make_shared<Session>(
            context, request, *opened, !threadId.empty(), *std::move(prefix), std::move(settings.CleanUp), clock_);
    }

    Result<> startTurn(Context const& context, Session& session, ExecutionRequest const& request)
    {
        auto params = TRY(turnParams(context, request, session.threadId(), config_.Attachments));
        auto const reply = TRY(connection_.call<TurnResponse>(context, "turn/start", std::move(params)));
        if (text::isBlank(reply.turn.id))
            return fail("Codex returned an empty turn identifier");
        router_.bindTurn(session, std::string(text::trim(reply.turn.id)));
        return {};
    }

    Result<> interruptTurn(Context const& context, Session& session)
    {
        session.waitUntilStarted(context.withTimeout(3s));
        Object const thread { { "threadId", session.threadId() } };
        auto turn = thread;
        turn.emplace("turnId", session.turnId());
        TRY(connection_.call(context, "turn/interrupt", std::move(turn)));
        // A command that was running outlives the turn otherwise.
        (void)connection_.call(context, "thread/backgroundTerminals/clean", thread);
        return {};
    }

    // Runs beside the turn until that is over.
    void supervise(Context const& owner, std::shared_ptr<Session> const& session)
    {
        OnCancel const endWithOwner(owner, [&] { session->cancel(); });
        while (clock_.sleep(session->context(), config_.ReconcileInterval))
            reconcile(*session);
        if (!session->isOver() && !owner.ended())
            (void)interruptTurn(Context::background().withTimeout(3s), *session);
        router_.remove(session);
    }

    // Ends the turn if Codex has stored its end.
    void reconcile(Session& session)
    {
        auto const turnId = session.turnId();
        if (turnId.empty())
            return;
        auto const thread
            = connection_.call<ThreadReadResponse>(session.context().withTimeout(config_.ReconcileInterval),
                "thread/read", Object { { "threadId", session.threadId() }, { "includeTurns", true } });
        auto const ids = fmt::format("thread={} turn={}", text::quote(session.threadId()), text::quote(turnId));
        if (!thread)
            return router_.log(
                "codex_turn_reconcile result=provider_error {} error={}", ids, text::quote(thread.error().text()));
        for (auto const& stored : thread->thread.turns) {
            auto const turn = json::decode<Turn>(stored.text);
            if (!turn || turn->id != turnId || !isTerminal(*turn) || session.isOver())
                continue;
            router_.log("codex_turn_reconcile result=settled {} status={}", ids, text::quote(turn->status));
            session.complete(*turn);
            return session.cancel();
        }
    }

    Result<> resolve(std::string_view segmentId, std::string const& requestID, InteractionKind kind,
        std::function<Result<json::Value>(PendingRequest const&)> const& makeResponse)
    {
        auto const session = router_.find(segmentId);
        if (!session)
            return fail("Codex interaction request is not pending");
        auto request = TRY((*session)->takePending(requestID, kind));
        auto response = makeResponse(request);
        auto const sent = response ? connection_.respond(request.rpcID, *std::move(response)) : fail(response.error());
        if (!sent)
            (*session)->putBack(requestID, std::move(request));
        return sent;
    }

    Config config_;
    Clock& clock_;
    Cancellation lifetime_;
    RPCConnection connection_;
    MessageRouter router_;
    std::once_flag initialized_;
    Result<> initializeResult_;
    std::mutex mutex_;           // guards catalogue_
    ProviderInstance catalogue_; // as last described
    Tasks tasks_;                // last, so that they have ended before the rest is destroyed
};

} // namespace

Result<std::shared_ptr<Adapter>> New(Config config, Context const& lifetime, Clock& clock, Log& log)
{
    if (!config.Transport)
        return fail("Codex transport is required");
    config.Instance.Capabilities.ModelControls = true;
    TRY(within("Codex provider instance", config.Instance.Validate()));
    if (config.Instance.Provider != "codex")
        return fail("Codex adapter requires a Codex provider instance");
    if (text::isBlank(config.WorkingDirectory))
        return fail("Codex managed working directory is required");
    return std::make_shared<CodexAdapter>(std::move(config), lifetime, clock, log);
}

} // namespace zelvik::airuntime::codex
