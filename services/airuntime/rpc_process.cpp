/*
 * Speaks JSON-RPC with a child process over its standard streams. A call registers its id as
 * pending, writes the request and waits until the reader callback delivers the reply with that id.
 * Whatever else the process sends goes into a bounded queue, and each reply carries the number of
 * messages that came before it. Both the end of the process and Close() end the pending calls and
 * close the queue, so that no waiter is left behind.
 */
#include "services/airuntime/rpc_process.h"

#include "services/airuntime/json_process.h"
#include "services/airuntime/pending_replies.h"

#include <atomic>

namespace zelvik::airuntime {
namespace {

// A message in either direction.
struct managedRPCMessage {
    std::string JSONRPC;
    // Kept as raw JSON text, so the string "1" and the number 1 are different ids, and 0 isn't
    // mistaken for a missing one.
    json::Raw ID;
    std::string Method;
    json::Raw Params;
    json::Raw Result;
    std::optional<RPCError> Error;

    static constexpr auto fields = json::fields(json::optional("jsonrpc", &managedRPCMessage::JSONRPC),
        json::optional("id", &managedRPCMessage::ID), json::optional("method", &managedRPCMessage::Method),
        json::optional("params", &managedRPCMessage::Params), json::optional("result", &managedRPCMessage::Result),
        json::optional("error", &managedRPCMessage::Error));
};

json::Raw encodeOptional(std::optional<json::Value> const& value)
{
    // Without a value the text is empty, and the optional field is then left out of the message
    // instead of being sent as null.
    return { value ? json::encode(*value) : std::string() };
}

class ManagedRPCProcess : public RPCTransport {
public:
    ~ManagedRPCProcess() override { Close(); }

    zelvik::Result<> start(Command const& command, std::function<void(std::string_view)> onLogLine)
    {
        process_ = TRY(JSONProcess::start(command,
            {
                .onObject = [this](std::string_view text) { return read(text); },
                .onEnd =
                    [this] {
                        pending_.end();
                        messages_.close();
                    },
                .onLogLine = std::move(onLogLine),
            }));
        return {};
    }

    zelvik::Result<RPCReply> Call(
        Context const& context, std::string_view method, std::optional<json::Value> params) override
    {
        if (closed_)
            return fail(errRPCClosed);
        // The atomic increment gives concurrent calls different ids; the first is 1.
        std::string const id = std::to_string(++lastId_);
        // Registered before the request is written, because the reader thread may see the reply
        // before write() has returned.
        auto const reply = TRY(pending_.add(id));
        if (auto written = write({ .ID = { id }, .Method = std::string(method), .Params = encodeOptional(params) });
            !written) {
            pending_.remove(id);
            return fail(std::move(written).error());
        }
        auto received = TRY(pending_.wait(context, id, *reply));
        // The reply travels along as the error's detail, so a caller can still read MessagesBefore
        // after a refusal.
        if (auto const& error = received.error)
            return fail(Error(fmt::format("provider RPC {}: {}", error->Code, error->Message), errRPCRefused,
                static_cast<int>(error->Code))
                            .withDetail(received.reply));
        return std::move(received.reply);
    }

    zelvik::Result<> Notify(std::string_view method, std::optional<json::Value> params) override
    {
        return write({ .Method = std::string(method), .Params = encodeOptional(params) });
    }

    zelvik::Result<> Respond(json::Raw const& id, json::Value result) override
    {
        return write({ .ID = id, .Result = { json::encode(result) } });
    }

    zelvik::Result<> RespondError(json::Raw const& id, RPCError error) override
    {
        return write({ .ID = id, .Error = std::move(error) });
    }

    Queue<RPCMessage>& Messages() override { return messages_; }

    bool RunsCommands() const override { return process_->runsCommands(); }

    void Close() override
    {
        // Set first, so that later calls are refused with errRPCClosed. One that is already
        // waiting is released by pending_.end() and reports errRPCEnded.
        closed_ = true;
        pending_.end();
        messages_.close(); // releases a reader that waits for room
        // The destructor calls Close() again after an explicit one, so the kill must happen once.
        // process_ is null if start() failed.
        std::call_once(killed_, [&] {
            if (process_)
                process_->kill();
        });
    }

private:
    struct Received {
        RPCReply reply;
        std::optional<RPCError> error;
    };

    zelvik::Result<> read(std::string_view text)
    {
        auto message = TRY(json::decode<managedRPCMessage>(text));
        // A reply has an id but no method. A request of the tool has both, so it goes to the queue
        // even if its id equals that of a pending call.
        if (message.Method.empty() && !message.ID.empty()) {
            pending_.deliver(
                message.ID.text, { { std::move(message.Result), messageCount_ }, std::move(message.Error) });
            return {};
        }
        // Replies have returned above, so they don't count. With two notifications ahead of it, a
        // reply gets 2.
        ++messageCount_;
        // Blocks the reader while the queue is full, and replies further back in the stream then
        // wait too. The background context sets no time limit; only a pop or closing the queue
        // lets it go on.
        messages_.push(
            Context::background(), { std::move(message.ID), std::move(message.Method), std::move(message.Params) });
        return {};
    }

    zelvik::Result<> write(managedRPCMessage message)
    {
        if (closed_)
            return fail(errRPCClosed);
        message.JSONRPC = "2.0";
        return process_->write(json::encode(message));
    }

    std::atomic<std::uint64_t> lastId_ = 0;
    std::atomic<bool> closed_ = false;
    std::once_flag killed_;
    std::uint64_t messageCount_ = 0; // only used by the reader
    PendingReplies<Received> pending_ { errRPCEnded };
    Queue<RPCMessage> messages_ { 64 };
    std::unique_ptr<JSONProcess> process_; // last, so that its listeners have returned before the rest is destroyed
};

} // namespace

Result<std::unique_ptr<RPCTransport>> startManagedRPCProcess(
    Command const& command, std::function<void(std::string_view)> onLogLine)
{
    auto process = std::make_unique<ManagedRPCProcess>();
    TRY(process->start(command, std::move(onLogLine)));
    return process;
}

} // namespace zelvik::airuntime
