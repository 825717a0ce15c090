#include "services/airuntime/adapters/claude/helper_transport.h"

#include "services/airuntime/adapters/claude/open_sessions.h"
#include "services/airuntime/json_process.h"
#include "services/airuntime/pending_replies.h"

#include <atomic>

namespace zelvik::airuntime::claude {

namespace {

constexpr std::size_t queueCapacity = 64;
constexpr auto openTimeout = std::chrono::seconds(60); // the helper itself gives Claude Code 30 seconds

struct HelperError {
    std::string Code;
    std::string Message;

    static constexpr auto fields
        = json::fields(json::field("code", &HelperError::Code), json::field("message", &HelperError::Message));
};

// What the helper writes: a reply or an event.
struct managedClaudeOutput {
    std::string Type;
    std::string NativeSessionRef;

    // Of a reply:
    std::string ID;
    bool OK = false;
    HelperInfo Info;
    std::optional<HelperError> Error;

    // Of an event:
    std::string SegmentID;
    NativeEvent Event;

    using Self = managedClaudeOutput;
    static constexpr auto fields = json::fields(json::field("type", &Self::Type),
        json::field("nativeSessionRef", &Self::NativeSessionRef), json::field("id", &Self::ID),
        json::field("ok", &Self::OK), json::field("info", &Self::Info), json::field("error", &Self::Error),
        json::field("segmentId", &Self::SegmentID), json::field("event", &Self::Event));
};

class ManagedClaudeTransport final : public Transport {
public:
    ~ManagedClaudeTransport() override { (void)Close(); }

    Result<> start(Command const& command, std::function<void(std::string_view)> onLogLine)
    {
        process_ = TRY(JSONProcess::start(command,
            {
                .onObject = [this](std::string_view text) { return read(text); },
                .onEnd =
                    [this] {
                        replies_.end();
                        sessions_.closeAll();
                    },
                .onLogLine = std::move(onLogLine),
            }));
        return {};
    }

    Result<HelperInfo> Describe(Context const& context) override { return TRY(call(context, "describe", {})).Info; }

    Result<NativeSession> Start(Context const& context, NativeRequest const& request) override
    {
        return open(context, "start", request);
    }

    Result<NativeSession> Resume(Context const& context, NativeRequest const& request) override
    {
        return open(context, "resume", request);
    }

    Result<> Steer(Context const& context, std::string_view nativeRef, std::string_view message) override
    {
        return control(context, "steer", nativeRef, { { "message", message } });
    }

    Result<> Interrupt(Context const& context, std::string_view nativeRef) override
    {
        return control(context, "interrupt", nativeRef);
    }

    Result<> ResolvePermission(Context const& context, std::string_view nativeRef,
        airuntimeprotocol::ApprovalResolution const& answer) override
    {
        return control(context, "permission.resolve", nativeRef,
            { { "requestId", answer.RequestID }, { "decision", answer.Decision }, { "scope", answer.Scope } });
    }

    Result<> ResolveQuestion(Context const& context, std::string_view nativeRef,
        airuntimeprotocol::QuestionResolution const& answer) override
    {
        return control(
            context, "question.resolve", nativeRef, { { "requestId", answer.RequestID }, { "answer", answer.Answer } });
    }

    Result<> Stop(Context const& context, std::string_view nativeRef) override
    {
        auto const call = send("stop", { { "nativeSessionRef", nativeRef } });
        // Before the reply, which waits behind events that nobody may read any more.
        sessions_.closeReference(nativeRef);
        TRY(call);
        TRY(wait(context, *call));
        return {};
    }

    bool HasEnded() const override { return replies_.hasEnded(); }

    Result<> Close() override
    {
        isClosed_ = true;
        replies_.end();
        sessions_.closeAll(); // also releases the reader, which may be waiting for room in a queue
        std::call_once(killed_, [&] {
            if (process_)
                process_->kill();
        });
        return {};
    }

private:
    struct Call {
        std::string id;
        std::shared_ptr<Queue<managedClaudeOutput>> reply;
    };

    Result<Call> send(std::string_view operation, json::Object request)
    {
        if (isClosed_)
            return fail(errHelperClosed);
        Call call { .id = std::to_string(++lastId_) };
        call.reply = TRY(replies_.add(call.id));
        request["op"] = operation;
        request["id"] = call.id;
        if (auto written = process_->write(json::encode(json::Value(std::move(request)))); !written) {
            replies_.remove(call.id);
            return fail(std::move(written).error());
        }
        return call;
    }

    Result<managedClaudeOutput> wait(Context const& context, Call const& call)
    {
        auto reply = TRY(replies_.wait(context, call.id, *call.reply));
        if (reply.OK)
            return reply;
        if (reply.Error)
            return fail("{}: {}", reply.Error->Code, reply.Error->Message);
        return fail("managed Claude helper request failed");
    }

    Result<managedClaudeOutput> call(Context const& context, std::string_view operation, json::Object request)
    {
        return wait(context, TRY(send(operation, std::move(request))));
    }

    Result<> control(
        Context const& context, std::string_view operation, std::string_view nativeRef, json::Object request = {})
    {
        request["nativeSessionRef"] = nativeRef;
        TRY(call(context, operation, std::move(request)));
        return {};
    }

    Result<NativeSession> open(Context const& context, std::string_view operation, NativeRequest const& request)
    {
        // Added before the request is written, as events may arrive before the reply.
        auto const session = isClosed_ ? nullptr : sessions_.add(request.SegmentID);
        if (!session)
            return fail("managed Claude session is already active");
        auto const opening = context.withTimeout(openTimeout);
        auto const reply = call(opening, operation, encode(request));
        if (!reply) {
            // The helper may still start it after we have given up.
            if (opening.ended())
                (void)send(
                    "stop", { { "nativeSessionRef", request.ResumeSessionID }, { "segmentId", session->segment } });
            sessions_.close(*session);
            return fail(reply.error());
        }
        auto const reference = sessions_.name(*session, reply->NativeSessionRef);
        if (reference.empty()) {
            sessions_.close(*session);
            return fail("managed Claude helper returned no session");
        }
        session->events->setCapacity(queueCapacity);
        return NativeSession { reference, session->events };
    }

    static json::Object encode(NativeRequest const& request)
    {
        json::Object object {
            { "segmentId", request.SegmentID },
            { "nativeSessionRef", request.ResumeSessionID },
            { "cwd", request.WorkingDirectory },
            { "model", request.Model },
            { "reasoningEffort", request.ReasoningEffort },
            { "permissionPosture", request.PermissionPosture },
            { "instructions", request.Instructions },
            { "input", request.Input },
            { "attachments",
                request.Attachments.empty() ? json::Raw() : json::Raw { json::encode(request.Attachments) } },
            { "response", json::Raw { json::encode(request.Response) } },
        };
        if (request.Unattended)
            object["unattended"] = true;
        if (!request.MCPServers.empty())
            object["mcpServers"] = json::Raw { json::encode(request.MCPServers) };
        if (request.Project)
            object["project"] = json::Raw { json::encode(*request.Project) };
        if (!request.Environment.empty())
            object["environment"] = json::Raw { json::encode(request.Environment) };
        return object;
    }

    Result<> read(std::string_view text)
    {
        auto output = TRY(json::decode<managedClaudeOutput>(text));
        if (auto const id = output.ID; output.Type == "response")
            replies_.deliver(id, std::move(output));
        else if (output.Type == "event")
            deliver(std::move(output));
        return {};
    }

    void deliver(managedClaudeOutput output)
    {
        auto const session = sessions_.find(output.SegmentID);
        if (!session)
            return;
        sessions_.name(*session, output.NativeSessionRef);
        output.Event.SessionID = output.NativeSessionRef;
        bool const isLast = endsSession(output.Event);
        session->events->push(Context::background(), std::move(output.Event));
        if (isLast)
            sessions_.close(*session);
    }

    std::atomic<std::uint64_t> lastId_ = 0;
    std::atomic<bool> isClosed_ = false;
    std::once_flag killed_;
    PendingReplies<managedClaudeOutput> replies_ { errHelperEnded };
    OpenSessions sessions_;
    std::unique_ptr<JSONProcess> process_; // last, so that its listeners have returned before the rest is destroyed
};

} // namespace

Result<std::unique_ptr<Transport>> startManagedClaudeTransport(
    Command const& command, std::function<void(std::string_view)> onLogLine)
{
    if (command.program.empty())
        return fail("managed Claude helper command is required");
    auto transport = std::make_unique<ManagedClaudeTransport>();
    TRY(transport->start(command, std::move(onLogLine)));
    return transport;
}

} // namespace zelvik::airuntime::claude
