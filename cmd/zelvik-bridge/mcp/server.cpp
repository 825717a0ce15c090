#include "mcp/server.h"

#include "base/text.h"

namespace zelvik::mcp {

namespace {

struct CallParams {
    std::string name;
    std::optional<json::Object> arguments;

    static constexpr auto fields
        = json::fields(json::field("name", &CallParams::name), json::field("arguments", &CallParams::arguments));
};

struct PromptParams {
    std::string name;

    static constexpr auto fields = json::fields(json::field("name", &PromptParams::name));
};

} // namespace

MCPServer::MCPServer(std::string version, ToolCatalogue const& tools, PromptSource& prompts, ResultListener onResult)
    : version_(std::move(version))
    , tools_(tools)
    , prompts_(prompts)
    , onResult_(std::move(onResult))
{
}

std::optional<rpcResponse> MCPServer::dispatch(Context const& context, rpcRequest const& request) const
{
    auto const& method = request.method;
    if (method == "initialize")
        return handleInitialize(context, request);
    if (method == "tools/list")
        return handleToolsList(context, request);
    if (method == "tools/call")
        return handleToolsCall(context, request);
    if (method == "prompts/list")
        return handlePromptsList(request);
    if (method == "prompts/get")
        return handlePromptsGet(context, request);
    if (method == "shutdown") // only acknowledged; the process exits when its input ends
        return rpcResult(request.id, json::Object());
    if (method == "notifications/initialized" || method == "notifications/cancelled" || request.id.empty())
        return std::nullopt;
    if (method == "ping")
        return rpcResult(request.id, json::Object());
    return rpcFailure(request.id, rpc::methodNotFound, "Method not found: " + text::abbreviate(method));
}

rpcResponse MCPServer::handleInitialize(Context const& context, rpcRequest const& request) const
{
    json::Object result {
        { "protocolVersion", "2024-11-05" },
        { "serverInfo", json::Object { { "name", "zelvik-bridge" }, { "version", version_ } } },
        { "capabilities", json::Object { { "tools", json::Object() }, { "prompts", json::Object() } } },
    };
    if (auto instructions = prompts_.alwaysOnInstructions(context); !instructions.empty())
        result.emplace("instructions", std::move(instructions));
    return rpcResult(request.id, std::move(result));
}

rpcResponse MCPServer::handleToolsList(Context const& context, rpcRequest const& request) const
{
    json::Object result;
    result.emplace("tools", tools_.definitions(context)); // an initialiser list would copy them all
    return rpcResult(request.id, std::move(result));
}

rpcResponse MCPServer::handleToolsCall(Context const& context, rpcRequest const& request) const
{
    auto call = json::decode<CallParams>(request.params.text);
    if (!call)
        return rpcFailure(request.id, rpc::invalidParams, "Invalid params: " + call.error().text());

    auto result = tools_.call(context, call->name, std::move(call->arguments).value_or(json::Object()));
    if (!result) {
        auto const* const hint = result.error().detail<Hint>();
        return rpcResult(request.id, withHint(errorResult(result.error().text()), hint ? *hint : Hint()));
    }
    if (onResult_)
        onResult_(call->name, *result);
    return rpcResult(request.id, *std::move(result));
}

rpcResponse MCPServer::handlePromptsList(rpcRequest const& request) const
{
    json::Array prompts;
    for (auto& prompt : prompts_.prompts())
        prompts.push_back(
            json::Object { { "name", std::move(prompt.name) }, { "description", std::move(prompt.description) } });
    return rpcResult(request.id, json::Object { { "prompts", std::move(prompts) } });
}

rpcResponse MCPServer::handlePromptsGet(Context const& context, rpcRequest const& request) const
{
    auto const get = json::decode<PromptParams>(request.params.text);
    if (!get)
        return rpcFailure(request.id, rpc::invalidParams, "Invalid params: " + get.error().text());
    auto prompt = prompts_.prompt(context, get->name);
    if (!prompt)
        return rpcFailure(
            request.id, rpc::invalidParams, "unknown prompt: " + text::quote(text::abbreviate(get->name)));
    json::Object message { { "role", "user" },
        { "content", json::Object { { "type", "text" }, { "text", std::move(prompt->text) } } } };
    return rpcResult(request.id,
        json::Object {
            { "description", std::move(prompt->description) }, { "messages", json::Array { std::move(message) } } });
}

} // namespace zelvik::mcp
