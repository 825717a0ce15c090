#include "lib/bridgeprotocol/capabilities.h"

#include "base/text.h"

namespace zelvik::bridgeprotocol {

std::string_view NormalizeRuntime(std::string_view profile)
{
    return text::equalsIgnoringCase(text::trim(profile), "hosted") ? "hosted" : "desktop";
}

CapabilityDocument Capabilities(std::string_view profile)
{
    CapabilityDocument document {
        .Runtime = std::string(NormalizeRuntime(profile)),
        .Protocol = { .Name = "zelvik.bridge", .Minimum = 1, .Maximum = 2 },
        .Operations = {
            { "bridge.info", { 1, 2 } },
            { "code-agent.run", { 1, 2 } },
            { "code-agent.chat", { 1, 2 } },
            { "code-agent.interview", { 1, 2 } },
            { "code-agent.build", { 1, 2 } },
            { "code-agent.runs", { 1, 2 } },
        },
        .Adapters = {
            { "claude-code", { "claude.credentials-json.v1" }, true, false },
            { "codex-cli", { "codex.auth-json.v1" }, true, true },
            { "opencode", { "opencode.api-key.v1", "openrouter.api-key.v1" }, true, true },
            { "cursor-agent", {}, true, true },
            { "local-llama", {}, true, false },
            { "cloud-ai", {}, true, true },
        },
    };
    if (document.Runtime == "desktop") {
        document.Operations.insert(document.Operations.end(),
            {
                { "assistant.complete", { 1 } },
                { "setup.adapters.discover", { 2 } },
                { "setup.adapter.install", { 2 } },
                { "setup.adapter.login", { 2 } },
                { "setup.adapter.export-credential", { 2 } },
                { "video-studio.workspace", { 1 } },
                { "video-studio.doctor", { 1 } },
                { "video-studio.preview", { 1 } },
                { "video-studio.session", { 1 } },
            });
    }
    return document;
}

} // namespace zelvik::bridgeprotocol
