// OpenAI's Responses, spoken by Codex.

#include "net/http.h"
#include "testing/model_api/model_protocol.h"

namespace zelvik::testing {
namespace {

using json::Array;
using json::Object;

// The type goes into the JSON itself and sseFrame gets an empty event name, so a client has to
// tell the events apart by their data.
std::string frame(char const* type, Object members)
{
    members["type"] = type;
    return http::sseFrame("", json::encode(members));
}

// begin() and end() both build their item here, so the fixed id ties the finished message to the
// one that was announced.
Object message(Array content)
{
    return { { "type", "message" }, { "id", "item_1" }, { "role", "assistant" }, { "content", std::move(content) } };
}

// Codex has no tool that reads or writes files. It recognises the second command as a change of files.
std::string fileCommand(FileCall const& file)
{
    // Without content the call is a read, and the output of cat comes back as the tool result.
    if (!file.content)
        return fmt::format("cat '{}'", file.path.string());
    std::string added;
    // Each line gets a plus sign and a newline, whether or not the content ends with one: "a\nb"
    // and "a\nb\n" both give "+a\n+b\n". The last line may have no newline to skip, so min() keeps
    // remove_prefix within the rest.
    for (std::string_view rest = *file.content; !rest.empty();) {
        auto const line = rest.substr(0, rest.find('\n'));
        added += fmt::format("+{}\n", line);
        rest.remove_prefix(std::min(rest.size(), line.size() + 1));
    }
    // The quotes around the first PATCH keep the shell from expanding dollar signs and backticks
    // in the content.
    return fmt::format("apply_patch <<'PATCH'\n*** Begin Patch\n*** Add File: {}\n{}*** End Patch\nPATCH\n",
        file.path.string(), added);
}

class ResponsesProtocol final : public ModelProtocol {
public:
    ModelApiRequest read(json::Value body) const override
    {
        ModelApiRequest request;
        for (auto const& tool : listAt(body, "tools")) {
            // A namespace is only a group, so its own name is not offered. Its members are listed
            // below as group, two underscores and name.
            if (tool.textAt("type") != "namespace")
                request.tools.emplace_back(tool.textAt("name"));
            for (auto const& member : listAt(tool, "tools"))
                request.tools.push_back(fmt::format("{}__{}", tool.textAt("name"), member.textAt("name")));
        }
        for (auto const& item : listAt(body, "input")) {
            // Cleared for every item, so a result survives only if it is the very last item. The
            // input is kept instead, so the last user message wins even when calls and results
            // follow it.
            request.toolResult.clear();
            if (item.textAt("type") == "function_call_output")
                request.toolResult = textOf(item.find("output"));
            else if (item.textAt("role") == "user")
                request.input = textOf(item.find("content"));
        }
        // Moved only now, because the loops above read from it.
        request.body = std::move(body);
        return request;
    }

    NamedCall named(ToolCall const& call, std::string const& offered) const override
    {
        if (auto const* const file = std::get_if<FileCall>(&call))
            return { "exec_command", { { "cmd", fileCommand(*file) } } };
        if (auto const* const command = std::get_if<CommandCall>(&call)) {
            Object arguments { { "cmd", command->command } };
            if (command->outsideSandbox) {
                arguments["sandbox_permissions"] = "require_escalated";
                arguments["justification"] = "May this command run outside the sandbox?";
            }
            return { "exec_command", std::move(arguments) };
        }
        auto const& mcp = std::get<McpCall>(call);
        // Cuts the tool and the two underscores off the offered name: "mcp__zelvik__zelvik_search"
        // has 26 characters, minus 13 and 2 leaves the 11 of "mcp__zelvik".
        return { mcp.tool, mcp.arguments, offered.substr(0, offered.size() - mcp.tool.size() - 2) };
    }

    std::string begin(std::string_view text) const override
    {
        auto frames = frame("response.created", { { "response", Object { { "id", "resp_1" } } } });
        // end() makes the same test on the same text, so a message is announced exactly when it is
        // also finished.
        if (!text.empty())
            frames += frame("response.output_item.added", { { "item", message({}) } });
        return frames;
    }

    std::string delta(std::string_view piece) const override
    {
        return frame("response.output_text.delta", { { "delta", piece } });
    }

    std::string end(std::string_view text, std::optional<NamedCall> const& call) const override
    {
        std::string frames;
        if (!text.empty())
            frames += frame("response.output_item.done",
                { { "item", message({ Object { { "type", "output_text" }, { "text", text } } }) } });
        if (call) {
            // The arguments are sent as a string that contains JSON, not as a nested object.
            Object item { { "type", "function_call" }, { "call_id", newCallId() }, { "name", call->name },
                { "arguments", json::encode(call->arguments) } };
            if (!call->group.empty())
                item["namespace"] = call->group;
            frames += frame("response.output_item.done", { { "item", std::move(item) } });
        }
        Object const usage { { "input_tokens", 12 }, { "output_tokens", 7 }, { "total_tokens", 19 } };
        return frames
            + frame("response.completed", { { "response", Object { { "id", "resp_1" }, { "usage", usage } } } });
    }
};

} // namespace

ModelProtocol const& responsesProtocol()
{
    static ResponsesProtocol const protocol;
    return protocol;
}

} // namespace zelvik::testing
