/*
 * Runs Cursor turns over one agent connection and hands each caller a session handle with an event
 * stream. Describe, Start and Resume go through one remembered handshake. Start and Resume then
 * build a Session, open it at the agent in prepare() and leave the prompt to a background task,
 * while another task dispatches what the agent sends. The session table joins these sides: message
 * handlers get it, and calls that interrupt, stop or answer look sessions up there by segment. A
 * session must be in the table before its prompt runs, and one that is given up must be removed
 * and closed.
 */
#include "services/airuntime/adapters/cursor/cursor_adapter.h"

#include "base/tasks.h"
#include "base/text.h"
#include "services/airuntime/adapters/cursor/prompt.h"
#include "services/airuntime/adapters/cursor/requests.h"
#include "services/airuntime/adapters/cursor/updates.h"
#include "services/airuntime/handshake.h"
#include "services/airuntime/provider_text.h"

namespace zelvik::airuntime::cursor {

using namespace airuntimeprotocol;
using namespace std::chrono_literals;
using json::Object;

namespace {

// Sent in "initialize", compared with the agent's answer and shown as "acp/1" in the health, so a
// change here alters all three.
constexpr std::int64_t protocolVersion = 1;
constexpr std::size_t queueCapacity = 64;

std::string versionText(std::string_view version)
{
    // Cut after sanitizing, so that the limit of 40 bytes holds for the text that is returned.
    return std::string(text::firstBytes(sanitizeText(version, TextLimit::Bytes), 40));
}

// The first option of category "model" with a usable id wins, so " llm " gives "llm". One with a
// blank id is passed over and the search goes on.
std::string modelConfigID(std::vector<ConfigOption> const& options, std::string const& otherwise)
{
    for (auto const& option : options) {
        if (option.category == "model" && !text::isBlank(option.id))
            return std::string(text::trim(option.id));
    }
    return otherwise;
}

// Describe reports trouble as a health state in a successful result, while Start and Resume return
// it as an error.
class CursorAdapter final : public Adapter {
public:
    CursorAdapter(Config config, Log& log, Clock const& clock)
        : agent_(std::move(config.Transport), "Cursor request failed")
        , config_(std::move(config))
        , clock_(clock)
        , tasks_(Context::background(), log)
    {
        // Started in the body, when the members that the handlers use exist.
        tasks_.start("Cursor messages", [this](Context const&) {
            agent_.readMessages([this](RPCMessage const& message) {
                // A message without an id expects no reply, so its handler doesn't get the
                // connection. A request needs it to answer.
                if (message.ID.empty())
                    handleNotification(sessions_, message);
                else
                    handleRequest(sessions_, agent_, message);
            });
        });
    }

    // Tasks have to return before the members they use are destroyed, and a turn that hangs might
    // not return while the agent lives. Hence the agent is closed first.
    ~CursorAdapter() override { (void)Close(); }

    // Goes from the setup probe to the handshake to the models and stops at the first trouble.
    // What was filled in before stays, so a "degraded" instance still has its versions and
    // capabilities.
    Result<ProviderInstance> Describe(Context const& context) override
    {
        auto instance = config_.Instance;
        // Replaces the configured capabilities with those of an empty handshake answer, so that an
        // early return doesn't carry the configured ones over.
        instance.Capabilities = capabilities({});
        instance.Health.CheckedAt = clock_.now();
        // Returns a copy of the instance, so whatever is to be reported must be set before this is
        // called.
        auto const withHealth = [&](std::string state, std::string message) {
            instance.Health.State = std::move(state);
            instance.Health.Message = std::move(message);
            return instance;
        };
        // The handshake's failure is kept, so a missing program or login is better found here,
        // before the agent is contacted. Without a probe the agent is asked directly.
        if (config_.Setup) {
            auto const setup = config_.Setup(context);
            if (!setup)
                return withHealth("unavailable", "Cursor setup status is unavailable");
            instance.Health.Version = versionText(setup->Version);
            instance.Health.UpdateAvailable = versionText(setup->UpdateAvailable);
            if (!setup->Installed)
                return withHealth("unavailable", "Cursor CLI is not installed");
            if (!setup->Authenticated)
                return withHealth("authentication-required", "Cursor authentication is required");
        }
        auto const agent = initialize(context);
        if (!agent)
            return withHealth("unavailable", agent.error().text());
        instance.Capabilities = capabilities(*agent);
        instance.Health.ProtocolVersion = fmt::format("acp/{}", protocolVersion);
        // The probe's version takes precedence; the agent's own only fills a gap.
        if (instance.Health.Version.empty())
            instance.Health.Version = versionText(agent->agentInfo.version);

        // Start doesn't use this list, so a failure here only degrades the health.
        auto const response = agent_.call<ModelsResponse>(context, "cursor/list_available_models", Object {});
        if (!response)
            return withHealth("degraded", "Cursor model discovery is unavailable");
        for (auto const& model : response->models) {
            // The trimmed id also stands in for a blank name: " fast " without a name becomes
            // fast/fast, and a value of " " is dropped.
            std::string const id(text::trim(model.value));
            if (!id.empty())
                instance.Models.push_back({ .ID = id, .Label = text::firstNonBlank({ model.name, id }) });
        }
        return withHealth("ready", "");
    }

    Result<SessionHandle> Start(Context const& context, ExecutionRequest const& request) override
    {
        return start(context, request, false);
    }

    Result<SessionHandle> Resume(Context const& context, ExecutionRequest const& request) override
    {
        return start(context, request, true);
    }

    Result<> Interrupt(Context const& context, std::string_view segmentId) override
    {
        return cancel(context, *TRY(activeSession(segmentId)));
    }

    Result<> Stop(Context const& context, std::string_view segmentId) override
    {
        // Stopping a segment that has no session succeeds, so a repeated Stop does no harm;
        // Interrupt reports an error there. The shared pointer keeps the session alive while
        // cancel() waits, even when the table has let go of it.
        auto const session = sessions_.find(segmentId);
        return session ? cancel(context, *session) : Result<>();
    }

    Result<> Steer(Context const&, std::string_view, std::string_view) override
    {
        // capabilities() leaves Steer unset to match.
        return fail("Cursor ACP does not support steering an active prompt");
    }

    Result<> ResolveApproval(Context const&, std::string_view segmentId, ApprovalResolution const& resolution) override
    {
        // Without a session there can be no open interaction, so the error speaks of the
        // interaction and not, as in Interrupt, of the segment.
        auto const session = sessions_.find(segmentId);
        return session ? resolveApproval(*session, agent_, resolution) : fail(errInteractionNotPending);
    }

    Result<> ResolveQuestion(Context const&, std::string_view segmentId, QuestionResolution const& resolution) override
    {
        auto const session = sessions_.find(segmentId);
        return session ? resolveQuestion(*session, agent_, resolution) : fail(errInteractionNotPending);
    }

    // Nothing in this class repeats a failed handshake or restarts an ended agent, so the caller
    // then needs another adapter.
    bool IsUsable() const override { return !handshake_.hasFailed() && !agent_.hasEnded(); }

    bool EndIdleProcess() override { return agent_.closeIfIdle(); }

    Result<> Close() override
    {
        // Sessions are cancelled before the connection closes, so their turns end as "cancelled";
        // an agent that goes away under a running turn makes it "failed".
        for (auto const& session : sessions_.all())
            session->cancel();
        agent_.close();
        return {};
    }

private:
    // Images and resuming need both sides: an agent that can load sessions still gives Resume =
    // false while ResumeVerified is false, and start() then refuses to resume.
    RuntimeCapabilities capabilities(InitializeResponse const& agent) const
    {
        return {
            .TextOutput = true,
            .Tools = true,
            .ImageInput = config_.ResolveImage && agent.agentCapabilities.promptCapabilities.image,
            .Sessions = true,
            .Resume = config_.ResumeVerified && agent.agentCapabilities.loadSession,
            .Interrupt = true,
            .Approvals = true,
            .Questions = true,
        };
    }

    // The first outcome serves later callers too. After an unsupported version, Start returns the
    // same error without sending anything.
    Result<InitializeResponse> initialize(Context const& context)
    {
        return handshake_.get(
            context.withTimeout(sessionOpenTimeout), std::bind_front(&CursorAdapter::shakeHands, this));
    }

    Result<InitializeResponse> shakeHands(Context const& context)
    {
        // The agent is told that this client offers neither files nor a terminal.
        Object const noFiles { { "readTextFile", false }, { "writeTextFile", false } };
        Object const client { { "name", config_.ClientName }, { "title", config_.ClientTitle },
            { "version", config_.ClientVersion } };
        auto agent = TRY(agent_.call<InitializeResponse>(context, "initialize",
            Object { { "protocolVersion", protocolVersion },
                { "clientCapabilities", Object { { "fs", noFiles }, { "terminal", false } } },
                { "clientInfo", client } }));
        // An answer of 0 passes like 1, while 2 fails the handshake.
        if (agent.protocolVersion != 0 && agent.protocolVersion != protocolVersion)
            return fail("Cursor ACP protocol version {} is unsupported", agent.protocolVersion);
        // Logs in only if the agent offers the configured method, and then once. Otherwise the
        // handshake succeeds without a login; a refused login makes it fail.
        for (auto const& method : agent.authMethods) {
            if (method.id != config_.AuthMethodID)
                continue;
            TRY(agent_.call(context, "authenticate", Object { { "methodId", method.id } }));
            break;
        }
        return agent;
    }

    Result<std::shared_ptr<Session>> activeSession(std::string_view segmentId) const
    {
        auto session = sessions_.find(segmentId);
        if (!session)
            return fail(errSegmentNotActive);
        return session;
    }

    // Errors return directly as long as there is no session. Once it exists, each failure has to
    // reach the end of the method, where the session is taken out of the table and closed.
    Result<SessionHandle> start(Context const& context, ExecutionRequest const& request, bool resume)
    {
        auto const can = capabilities(TRY(initialize(context)));
        // Checked before the capability, so a blank cursor is reported as such even where resuming
        // isn't available.
        if (resume && text::isBlank(request.ResumeCursor))
            return fail("Cursor resume cursor is required");
        if (resume && !can.Resume)
            return fail("Cursor session resume has not been verified for this CLI version");
        TRY(request.Validate(can));
        if (!text::isBlank(request.ReasoningEffort))
            return fail("Cursor ACP reasoning effort selection is not supported by the verified integration");

        // Two turns that resume the same session need different event ids, hence a new prefix for
        // each. It is drawn before the MCP servers are resolved, so that a failure here leaves no
        // cleanup undone.
        auto eventIdPrefix = TRY(randomEventIdPrefix("cursor-event"));
        MCPServers mcp;
        // From a successful result until the session takes over the cleanup there must be no
        // return, or the cleanup would be lost.
        if (config_.MCP) {
            auto resolved = config_.MCP(context, request);
            if (!resolved)
                return fail(agent_.sanitizeError(std::move(resolved).error()));
            mcp = *std::move(resolved);
        }
        // prepare() reads the directory from the session's request, so the default is filled in on
        // this copy.
        auto turn = request;
        if (turn.ExecutionWorkingDirectory().empty())
            turn.NativeWorkingDirectory = config_.WorkingDirectory;
        auto const session = std::make_shared<Session>(
            context, std::move(turn), std::move(eventIdPrefix), clock_, std::move(mcp.cleanup));
        auto prompt = prepare(session, mcp.servers, resume);
        if (prompt) {
            // The stream is taken before the task starts, because the turn may end at once. The
            // task holds the session too, which keeps it alive after this method has returned.
            SessionHandle handle { session->nativeId, session->events.takeStream(queueCapacity) };
            if (tasks_.start("Cursor turn", [this, session, prompt = *std::move(prompt)](Context const&) {
                    runPrompt(sessions_, *session, agent_, tasks_, prompt);
                }))
                return handle;
            // Puts the error where a failed prepare() leaves its own, so that both share the
            // clean-up below.
            prompt = fail(Error("the Cursor turn could not be started", Cause::Closed));
        }
        // The session is passed along with the segment, so a newer turn of the same segment stays
        // in the table.
        sessions_.remove(request.SegmentID, *session);
        session->close();
        return fail(std::move(prompt).error());
    }

    // Opens the agent's session, puts it in the table and selects the model. Returns the prompt's content.
    Result<json::Array> prepare(
        std::shared_ptr<Session> const& session, std::vector<MCPServer> const& mcpServers, bool resume)
    {
        auto const& request = session->request;
        Object params { { "cwd", request.ExecutionWorkingDirectory() },
            { "mcpServers", json::Raw { json::encode(mcpServers) } } };
        if (resume) { // already in the table, because loading can take long enough to be interrupted
            session->nativeId = text::trim(request.ResumeCursor);
            params["sessionId"] = session->nativeId;
            replaceOlder(session);
        }
        // Waits under the session's context, so that an interrupt can reach a load in progress.
        auto const response = TRY(agent_.call<SessionResponse>(session->context().withTimeout(sessionOpenTimeout),
            resume ? "session/load" : "session/new", std::move(params)));
        // The id of a new session is only known now. If opening it fails, an older turn of the
        // segment has not been cancelled.
        if (!resume) {
            session->nativeId = text::trim(response.sessionId);
            if (session->nativeId.empty())
                return fail("Cursor returned an empty session identifier");
            replaceOlder(session);
        }
        // Comes before the prompt, and an error fails the start, so a turn doesn't run with a
        // model that wasn't asked for. Without a ModelID the agent's choice stands.
        if (!request.ModelID.empty()) {
            TRY(agent_.call(session->context().withTimeout(sessionOpenTimeout), "session/set_config_option",
                Object { { "sessionId", session->nativeId },
                    { "configId", modelConfigID(response.configOptions, config_.ModelConfigID) },
                    { "value", request.ModelID } }));
        }
        return promptContent(session->context(), request);
    }

    void replaceOlder(std::shared_ptr<Session> const& session)
    {
        // The new session takes the place first, then the older one is cancelled, which can delay
        // the start. The result doesn't matter, because cancel() closes the older session even
        // when its agent doesn't react.
        if (auto const older = sessions_.replace(session->request.SegmentID, session))
            (void)cancel(session->context(), *older);
    }

    Result<json::Array> promptContent(Context const& context, ExecutionRequest const& request) const
    {
        // Instructions travel in the same text block as the input: "Be brief." and "Hi" become "Be
        // brief.\n\nHi".
        auto const text = request.Instructions.empty() ? request.Input : request.Instructions + "\n\n" + request.Input;
        json::Array content { Object { { "type", "text" }, { "text", text } } };
        for (auto const& attachment : request.Attachments) {
            // Checked per attachment, so a request without any needs no resolver.
            if (!config_.ResolveImage)
                return fail("Cursor image attachment resolver is not configured");
            if (attachment.Kind != "image")
                return fail("Cursor ACP only supports proven image attachments");
            auto image = config_.ResolveImage(context, attachment);
            if (!image)
                return fail(agent_.sanitizeError(std::move(image).error()));
            if (text::isBlank(image->MIMEType) || text::isBlank(image->Data))
                return fail("Cursor image attachment resolver returned invalid content");
            content.push_back(Object { { "type", "image" }, { "mimeType", image->MIMEType }, { "data", image->Data } });
        }
        return content;
    }

    // Returns when the agent has ended the turn. The turn's events end even if the agent doesn't read its input.
    Result<> cancel(Context const& context, Session& session)
    {
        session.cancel();
        // The wait ends early if the caller's own deadline is shorter, and the session is then
        // closed by force as well.
        auto ended = session.waitUntilClosed(context.withTimeout(cancelTimeout + 1s));
        // Finishing the events gives the reader its last status. The caller still gets the error,
        // since the agent may not have ended the turn.
        if (!ended) {
            sessions_.remove(session.request.SegmentID, session);
            session.events.finish("cancelled");
            session.close();
        }
        return ended;
    }

    // Declared before config_, because the constructor must take the transport out of the
    // configuration before the rest is moved.
    RPCConnection agent_;
    Config const config_; // without the transport
    Clock const& clock_;
    Sessions sessions_;
    Handshake<InitializeResponse> handshake_;
    Tasks tasks_; // last, so that its tasks have returned before the rest is destroyed
};

} // namespace

// The checks come before the construction, since the constructor already starts reading from the
// transport.
Result<std::shared_ptr<Adapter>> New(Config config, Log& log, Clock const& clock)
{
    if (!config.Transport)
        return fail("Cursor ACP transport is required");
    TRY(within("Cursor provider instance", config.Instance.Validate()));
    if (config.Instance.Provider != "cursor")
        return fail("Cursor adapter requires a Cursor provider instance");
    if (text::isBlank(config.WorkingDirectory))
        return fail("Cursor managed working directory is required");
    return std::make_shared<CursorAdapter>(std::move(config), log, clock);
}

} // namespace zelvik::airuntime::cursor
