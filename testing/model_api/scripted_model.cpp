/*
 * Serves scripted answers over HTTP and keeps the requests that asked for them. A request passes
 * through handle(), which picks the protocol by path and decodes the body, then nextAnswer(),
 * which records it and takes an answer, and finally stream(), which writes the frames. The handler
 * runs apart from the test's thread, so the answers and the recorded requests are touched only
 * under the mutex.
 */
#include "testing/model_api/scripted_model.h"

#include "base/log.h"

#include <atomic>

namespace zelvik::testing {

using namespace std::chrono_literals;

ModelProtocol const* ModelProtocol::forPath(std::string_view path)
{
    // Only the end of the path counts, so a tool may put any base path before it.
    if (path.ends_with("/messages"))
        return &messagesProtocol();
    if (path.ends_with("/responses"))
        return &responsesProtocol();
    if (path.ends_with("/chat/completions"))
        return &completionsProtocol();
    return nullptr;
}

std::string newCallId()
{
    // Atomic because answers may be written on several threads at once. The first id is call_1.
    static std::atomic<int> last = 0;
    return fmt::format("call_{}", ++last);
}

// The call in the tool's own terms, or nothing if it is a call of an MCP tool that the request doesn't offer.
static std::optional<ModelProtocol::NamedCall> nameCall(
    ModelProtocol const& protocol, ToolCall const& call, ModelApiRequest const& request)
{
    auto const* const mcp = std::get_if<McpCall>(&call);
    if (!mcp)
        return protocol.named(call, {});
    // Matches a bare name or one with a server's prefix: "zelvik_search" finds
    // "mcp__zelvik__zelvik_search". The underscore keeps "search" from matching "research". The
    // first match wins.
    auto const offered = std::ranges::find_if(
        request.tools, [&](std::string const& name) { return name == mcp->tool || name.ends_with("_" + mcp->tool); });
    if (offered == request.tools.end())
        return {};
    return protocol.named(call, *offered);
}

static Result<> stream(Context const& context, ModelProtocol const& protocol, ModelAnswer answer,
    ModelApiRequest const& request, http::Reply& reply)
{
    std::optional<ModelProtocol::NamedCall> call;
    if (answer.call) {
        call = nameCall(protocol, *answer.call, request);
        // Replaces the scripted text, so that the failed lookup shows up in the tool's output. The
        // answer then goes out without a call.
        if (!call)
            answer.text = "The tool is not offered.";
    }
    TRY(http::beginEventStream(reply));
    TRY(reply.write(protocol.begin(answer.text)));
    if (!answer.text.empty())
        TRY(reply.write(protocol.delta(answer.text)));
    // Left only through a failing sleep or write, so an endless answer never gets its end frames.
    while (answer.endless) {
        TRY(context.sleep(20ms));
        TRY(reply.write(protocol.delta(answer.text)));
    }
    return answer.breaksOff ? Result<>() : reply.write(protocol.end(answer.text, call));
}

ScriptedModel::ScriptedModel()
{
    auto const handler = [this](http::Request& request, http::Reply& reply) { handle(request, reply); };
    // Port 0 lets the system choose a free one, which url() reads back from the server.
    server_ = http::Server::listen(0, handler, silentLog()).value();
    serverThread_ = std::jthread([this] { (void)server_->serve(); });
}

ScriptedModel::~ScriptedModel()
{
    // Must come before the members are destroyed: the thread is declared last, so it is joined
    // first, and that join waits for serve() to return.
    server_->shutdown({});
}

std::string ScriptedModel::url() const
{
    return fmt::format("http://127.0.0.1:{}", server_->port());
}

void ScriptedModel::script(std::vector<ModelAnswer> answers)
{
    std::lock_guard lock(mutex_);
    // Requests recorded so far stay, so indexes into requests() go on counting across scripts.
    answers_ = { std::make_move_iterator(answers.begin()), std::make_move_iterator(answers.end()) };
}

std::vector<ModelApiRequest> ScriptedModel::requests() const
{
    std::lock_guard lock(mutex_);
    return requests_;
}

bool ScriptedModel::waitForRequests(std::size_t count) const
{
    std::unique_lock lock(mutex_);
    return requestRecorded_.wait_for(lock, 600s, [&] { return requests_.size() >= count; });
}

ModelAnswer ScriptedModel::nextAnswer(ModelProtocol const& protocol, ModelApiRequest const& request)
{
    // Tested before anything is recorded, so a title request can't use up an answer meant for a
    // turn.
    if (protocol.wantsTitle(request))
        return say("A title");
    // One lock covers recording and taking, so the order of the requests is also the order in
    // which answers are handed out.
    std::lock_guard lock(mutex_);
    requests_.push_back(request);
    requestRecorded_.notify_all();
    if (answers_.empty())
        return say("Nothing is scripted.");
    auto answer = std::move(answers_.front());
    answers_.pop_front();
    return answer;
}

void ScriptedModel::handle(http::Request& request, http::Reply& reply)
{
    auto const* const protocol = ModelProtocol::forPath(request.path);
    if (request.method != "POST" || !protocol)
        return http::writeError(reply, 404, "not found");
    auto body = json::decode(request.body().value_or(""));
    if (!body)
        return http::writeError(reply, 400, body.error().text());

    auto parsed = protocol->read(*std::move(body));
    // read() sees only the body, so the header is added here, before the request is recorded.
    parsed.authorization = request.headers.get("Authorization");
    auto const answer = nextAnswer(*protocol, parsed);
    // Such an answer is sent as plain JSON instead of an event stream. It has been taken from the
    // script and its request recorded like any other.
    if (answer.status != 200) {
        json::Object const error { { "type", "api_error" }, { "message", answer.text } };
        return http::writeJSON(reply, answer.status, json::Object { { "type", "error" }, { "error", error } });
    }
    (void)stream(request.context, *protocol, answer, parsed, reply);
}

} // namespace zelvik::testing
