#include "services/airuntime/adapters/claude/claude_adapter.h"

#include "base/text.h"
#include "services/airuntime/adapters/claude/attachments.h"
#include "services/airuntime/adapters/claude/provider_description.h"
#include "services/airuntime/adapters/claude/provider_errors.h"
#include "services/airuntime/adapters/claude/session.h"
#include "services/airuntime/session_table.h"

#include <algorithm>

namespace zelvik::airuntime::claude {

using namespace airuntimeprotocol;

namespace {

constexpr auto stopTimeout = std::chrono::seconds(5);

class ClaudeAdapter final : public Adapter, public std::enable_shared_from_this<ClaudeAdapter> {
public:
    ClaudeAdapter(Config config, Tasks& tasks, Clock const& clock)
        : config_(std::move(config))
        , tasks_(tasks)
        , clock_(clock)
    {
    }

    Result<ProviderInstance> Describe(Context const& context) override
    {
        auto const info = config_.Transport->Describe(context);
        auto instance = describeInstance(config_, info, clock_.now());
        std::lock_guard lock(mutex_);
        if (info && info->ProtocolVersion == helperProtocolVersion)
            protocolVerified_ = true;
        if (instance.Health.ready())
            catalogue_ = instance;
        return instance;
    }

    Result<SessionHandle> Start(Context const& context, ExecutionRequest const& request) override
    {
        return start(context, request, false);
    }

    Result<SessionHandle> Resume(Context const& context, ExecutionRequest const& request) override
    {
        return start(context, request, true);
    }

    Result<> Steer(Context const& context, std::string_view segmentId, std::string_view message) override
    {
        return TRY(activeSession(segmentId))->steer(context, message);
    }

    Result<> Interrupt(Context const& context, std::string_view segmentId) override
    {
        return TRY(activeSession(segmentId))->interrupt(context);
    }

    Result<> ResolveApproval(
        Context const& context, std::string_view segmentId, ApprovalResolution const& answer) override
    {
        return resolve(context, segmentId, answer);
    }

    Result<> ResolveQuestion(
        Context const& context, std::string_view segmentId, QuestionResolution const& answer) override
    {
        return resolve(context, segmentId, answer);
    }

    Result<> Stop(Context const& context, std::string_view segmentId) override
    {
        auto const session = sessions_.find(segmentId);
        if (!session)
            return {};
        auto stopped = session->stop(context);
        sessions_.remove(segmentId, *session);
        session->cancel();
        return stopped;
    }

    bool IsUsable() const override { return !config_.Transport->HasEnded(); }

    Result<> Close() override
    {
        for (auto const& session : sessions_.all()) {
            sessions_.remove(session->segment(), *session);
            session->cancel();
        }
        return config_.Transport->Close();
    }

private:
    using SessionPointer = std::shared_ptr<Session>;

    Result<SessionHandle> start(Context const& context, ExecutionRequest const& given, bool resumes)
    {
        auto const request = TRY(given.ResolveModelControls(catalogue()));
        if (!request.ServiceTier.empty())
            return fail("Claude helper does not support speed selection");
        TRY(request.Validate(baseInstance(config_).Capabilities));
        TRY(ensureProtocol(context));
        if (resumes && text::isBlank(request.ResumeCursor))
            return fail("Claude resume requires a native session reference");

        auto attachments = TRY(resolveAttachments(context, request.Attachments, config_.Attachments));
        TurnServers mcp;
        if (config_.MCP)
            mcp = TRY(sanitized(config_.MCP(context, request)));
        std::optional<ProjectSession> project;
        if (config_.Project && !request.WorkingDirectory.empty())
            project = config_.Project(request);
        // Cleans up when its last owner is gone: this function if it fails, else the session.
        std::shared_ptr<void> const cleanUp(nullptr, [cleanUp = std::move(mcp.cleanUp), project](auto) {
            if (cleanUp)
                cleanUp();
        });

        auto folder = request.ExecutionWorkingDirectory();
        NativeRequest const native {
            .SegmentID = request.SegmentID,
            .ResumeSessionID = resumes ? request.ResumeCursor : std::string(),
            .WorkingDirectory = folder.empty() ? config_.WorkingDirectory : std::move(folder),
            .Model = request.ModelID,
            .ReasoningEffort = request.ReasoningEffort,
            .PermissionPosture = request.PermissionPosture,
            .Unattended = request.Profile == "structured",
            .Instructions = request.Instructions,
            .Input = request.Input,
            .Attachments = std::move(attachments),
            .Response = request.Response,
            .MCPServers = std::move(mcp.servers),
            .Project = project,
            .Environment = request.Environment,
        };
        auto const opened = TRY(sanitized(
            resumes ? config_.Transport->Resume(context, native) : config_.Transport->Start(context, native)));
        if (text::isBlank(opened.ID) || !opened.Events)
            return fail("Claude returned an invalid session");
        if (resumes && opened.ID != request.ResumeCursor) {
            stopUnused(opened);
            return fail("Claude resumed an unexpected session");
        }

        auto const session = std::make_shared<Session>(context, request, opened, config_.Transport, cleanUp,
            config_.WorkingDirectory, TRY(randomEventIdPrefix(request.SegmentID)), clock_);
        if (!add(session)) {
            if (!resumes)
                stopUnused(opened);
            return fail("Claude session is already active");
        }
        SessionHandle handle { opened.ID, session->takeStream() };
        auto const task = tasks_.start("Claude turn", [self = shared_from_this(), session](Context const& owner) {
            session->run(owner);
            // In this order, so that a reader that saw the end can start the next turn at once.
            self->sessions_.remove(session->segment(), *session);
            session->closeStream();
        });
        if (!task) {
            sessions_.remove(session->segment(), *session);
            stopUnused(opened);
            return fail(Error("Claude could not start the turn", Cause::Closed));
        }
        return handle;
    }

    ProviderInstance catalogue()
    {
        std::lock_guard lock(mutex_);
        return catalogue_;
    }

    Result<> ensureProtocol(Context const& context)
    {
        {
            std::lock_guard lock(mutex_);
            if (protocolVerified_)
                return {};
        }
        auto const info = config_.Transport->Describe(context);
        if (!info)
            return fail("Claude is unavailable");
        if (info->ProtocolVersion != helperProtocolVersion)
            return fail(errProtocolIncompatible);
        std::lock_guard lock(mutex_);
        protocolVerified_ = true;
        return {};
    }

    // For a session that gets no turn. The caller may already have given up.
    void stopUnused(NativeSession const& session)
    {
        (void)config_.Transport->Stop(Context::background().withTimeout(stopTimeout), session.ID);
    }

    template <class Answer>
    Result<> resolve(Context const& context, std::string_view segmentId, Answer const& answer)
    {
        auto const session = sessions_.find(segmentId);
        if (!session)
            return fail(errInteractionNotPending);
        return session->resolve(context, answer);
    }

    Result<SessionPointer> activeSession(std::string_view segmentId)
    {
        if (auto session = sessions_.find(segmentId))
            return session;
        return fail("Claude execution segment is not active");
    }

    // False when the segment has a session already, or another segment has this one.
    bool add(SessionPointer const& session)
    {
        std::lock_guard lock(mutex_); // so that two turns can't both find the session free
        auto const isSame = [&](Session const& other) { return other.nativeRef() == session->nativeRef(); };
        return !sessions_.findIf(isSame) && sessions_.add(session->segment(), session);
    }

    Config const config_;
    Tasks& tasks_;
    Clock const& clock_;

    SessionTable<Session> sessions_;
    std::mutex mutex_; // guards what follows
    bool protocolVerified_ = false;
    ProviderInstance catalogue_; // the last ready description
};

} // namespace

Result<std::shared_ptr<Adapter>> New(Config config, Tasks& tasks, Clock const& clock)
{
    bool const isComplete = config.Transport
        && std::ranges::none_of(std::array { &config.ID, &config.Label, &config.RunnerID, &config.WorkingDirectory },
            [](auto* text) { return text::isBlank(*text); });
    if (!isComplete)
        return fail("Claude adapter configuration is incomplete");
    if (!text::isOneOf(config.Location, { "desktop", "cloud" }))
        return fail("Claude adapter runner location is unsupported");
    return std::make_shared<ClaudeAdapter>(std::move(config), tasks, clock);
}

} // namespace zelvik::airuntime::claude
