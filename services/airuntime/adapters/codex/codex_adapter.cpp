#include "services/airuntime/adapters/codex/codex_adapter.h"

#include "base/text.h"
#include "services/airuntime/adapters/codex/message_router.h"

namespace zelvik::airuntime::codex {

using namespace airuntimeprotocol;
using namespace std::chrono_literals;

namespace {

class CodexAdapter final : public Adapter {
public:
    CodexAdapter(Config config, Context const& lifetime, Clock& clock, Log& log)
        : config_(std::move(config))
        , clock_(clock)
        , lifetime_(lifetime)
        , connection_(std::move(config_.Transport), "Codex request failed")
        , server_(connection_, config_.Client, config_.SupportedProtocolMajor)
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
        TRY(server_.initialize(context));
        auto models = TRY(server_.listModels(context));
        auto instance = config_.Instance;
        auto const now = clock_.now();
        instance.Models = std::move(models.list);
        instance.Capabilities.ImageInput |= models.readImages;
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
        return server_.steerTurn(context, session->threadId(), session->turnId(), std::string(input));
    }

    Result<> Interrupt(Context const& context, std::string_view segmentId) override
    {
        auto const session = TRY(router_.find(segmentId));
        TRY(interruptTurn(context, *session));
        session->complete({ .status = "interrupted" });
        end(context, *session);
        return {};
    }

    Result<> Stop(Context const& context, std::string_view segmentId) override
    {
        auto const session = router_.find(segmentId).value_or(nullptr);
        if (!session)
            return {};
        Result<> interrupted;
        if (!session->context().ended()) { // otherwise supervise() interrupts the turn, unless it is already over
            interrupted = interruptTurn(context, *session);
            if (interrupted)
                session->complete({ .status = "interrupted" });
        }
        end(context, *session);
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

    bool IsUsable() const override { return server_.isUsable(); }

    bool EndIdleProcess() override { return connection_.closeIfIdle(); }

    Result<> Close() override
    {
        lifetime_.cancel();
        connection_.close();
        for (auto const& session : router_.sessions())
            router_.remove(session);
        return {};
    }

private:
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
        TRY(server_.initialize(context));

        // Codex would add the new turn's input to a turn that still runs.
        if (auto const previous = router_.find(request.SegmentID))
            end(context, **previous);
        auto const session = TRY(openThread(context, request, threadId));
        if (auto const previous = router_.add(session))
            previous->cancel();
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
        auto const opened = threadId.empty() ? server_.startThread(context, std::move(params))
                                             : server_.resumeThread(context, threadId, std::move(params));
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
        router_.bindTurn(session, TRY(server_.startTurn(context, std::move(params))));
        return {};
    }

    Result<> interruptTurn(Context const& context, Session& session)
    {
        session.waitUntilStarted(context.withTimeout(3s));
        for (auto const& [threadId, turnId] : session.subAgentTurns()) {
            if (!turnId.empty())
                (void)server_.interruptTurn(context, threadId, turnId);
        }
        return server_.interruptTurn(context, session.threadId(), session.turnId());
    }

    static void end(Context const& context, Session& session)
    {
        session.cancel();
        session.waitUntilClosed(context);
    }

    // Runs beside the turn until that is over, and then closes the session.
    void supervise(Context const& owner, std::shared_ptr<Session> const& session)
    {
        OnCancel const endWithOwner(owner, [&] { session->cancel(); });
        while (clock_.sleep(session->context(), config_.ReconcileInterval))
            reconcile(*session);
        auto const detached = Context::background().withTimeout(3s);
        if (!session->isOver() && !owner.ended())
            (void)interruptTurn(detached, *session);
        if (!owner.ended())
            server_.releaseThread(detached, session->threadId());
        router_.remove(session);
    }

    // Ends the turn if Codex has stored its end.
    void reconcile(Session& session)
    {
        auto const turnId = session.turnId();
        if (turnId.empty())
            return;
        auto const ids = fmt::format("thread={} turn={}", text::quote(session.threadId()), text::quote(turnId));
        auto const turn = server_.findEndedTurn(
            session.context().withTimeout(config_.ReconcileInterval), session.threadId(), turnId);
        if (!turn)
            return router_.log(
                "codex_turn_reconcile result=provider_error {} error={}", ids, text::quote(turn.error().text()));
        if (!*turn || session.isOver())
            return;
        router_.log("codex_turn_reconcile result=settled {} status={}", ids, text::quote((*turn)->status));
        session.complete(**turn);
        session.cancel();
    }

    Result<> resolve(std::string_view segmentId, std::string const& requestID, InteractionKind kind,
        std::function<Result<json::Value>(PendingRequest const&)> const& makeResponse)
    {
        auto const session = router_.find(segmentId);
        if (!session)
            return fail(errInteractionNotPending);
        auto const respond = [&](PendingRequest const& request) -> Result<> {
            if (request.kind != kind)
                return fail(errInteractionNotPending);
            return connection_.respond(request.rpcID, TRY(makeResponse(request)));
        };
        TRY((*session)->requests().answer(requestID, respond));
        return {};
    }

    Config config_;
    Clock& clock_;
    Cancellation lifetime_;
    RPCConnection connection_;
    AppServer server_;
    MessageRouter router_;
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
