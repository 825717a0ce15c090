// OpenAI's Chat Completions, spoken by OpenCode.

#include "net/http.h"
#include "testing/model_api/model_protocol.h"

namespace zelvik::testing {
namespace {

using json::Array;
using json::Object;

std::string frame(Object delta, json::Value finishReason = nullptr)
{
    Object choice { { "index", 0 }, { "delta", std::move(delta) }, { "finish_reason", std::move(finishReason) } };
    return http::sseFrame("", json::encode(Object { { "choices", Array { std::move(choice) } } }));
}

class CompletionsProtocol final : public ModelProtocol {
public:
    ModelApiRequest read(json::Value body) const override
    {
        ModelApiRequest request;
        for (auto const& tool : listAt(body, "tools")) {
            if (auto const* const function = tool.find("function"))
                request.tools.emplace_back(function->textAt("name"));
        }
        for (auto const& message : listAt(body, "messages")) {
            request.toolResult.clear();
            if (message.textAt("role") == "tool")
                request.toolResult = textOf(message.find("content"));
            else if (message.textAt("role") == "user")
                request.input = textOf(message.find("content"));
        }
        request.body = std::move(body);
        return request;
    }

    bool wantsTitle(ModelApiRequest const& request) const override { return request.tools.empty(); }

    NamedCall named(ToolCall const& call, std::string const& offered) const override
    {
        if (auto const* const command = std::get_if<CommandCall>(&call))
            return { "bash", { { "command", command->command }, { "description", "Run a command" } } };
        if (auto const* const file = std::get_if<FileCall>(&call); file && !file->content)
            return { "read", { { "filePath", file->path.string() } } };
        if (auto const* const file = std::get_if<FileCall>(&call))
            return { "write", { { "filePath", file->path.string() }, { "content", *file->content } } };
        return { offered, std::get<McpCall>(call).arguments };
    }

    std::string begin(std::string_view) const override { return frame({ { "role", "assistant" } }); }

    std::string delta(std::string_view piece) const override { return frame({ { "content", piece } }); }

    std::string end(std::string_view, std::optional<NamedCall> const& call) const override
    {
        std::string frames;
        if (call) {
            Object const function { { "name", call->name }, { "arguments", json::encode(call->arguments) } };
            frames += frame({ { "tool_calls",
                Array { Object {
                    { "index", 0 }, { "id", newCallId() }, { "type", "function" }, { "function", function } } } } });
        }
        return frames + frame({}, call ? "tool_calls" : "stop") + http::sseFrame("", "[DONE]");
    }
};

} // namespace

ModelProtocol const& completionsProtocol()
{
    static CompletionsProtocol const protocol;
    return protocol;
}

} // namespace zelvik::testing
