#include "testing/real_tools/tool_home.h"

#include "base/json.h"
#include "platform/child_process.h"
#include "platform/system.h"

#include <fmt/ranges.h>

namespace zelvik::testing {
namespace {

using json::Object;

void write(Path const& path, std::string const& content)
{
    makeFolder(path.parent_path(), Access::Private).value();
    replaceFile(path, content, Access::Private).value();
}

void linkPrograms(Path const& folder)
{
    makeFolder(folder, Access::Private).value();
    for (auto const* const tool : { "claude", "codex", "opencode" })
        std::filesystem::create_symlink(Path(ZELVIK_REAL_TOOLS) / tool, folder / tool);
    for (auto const* const utility : { "node", "git", "bash", "sh", "env", "cat", "grep", "ls", "mkdir", "rm", "sleep",
             "touch", "uname", "which" }) {
        if (auto const path = findProgram(utility))
            std::filesystem::create_symlink(*path, folder / utility);
    }
}

std::string codexSettings(std::string const& modelUrl)
{
    return fmt::format(R"(model = "scripted"
model_provider = "loopback"
model_providers.loopback = {{ name = "Scripted", base_url = "{}/v1", wire_api = "responses", request_max_retries = 0, stream_max_retries = 0 }}
analytics.enabled = false
features.plugins = false
)",
        modelUrl);
}

std::string openCodeSettings(std::string const& modelUrl)
{
    Object const provider { { "npm", "@ai-sdk/openai-compatible" },
        { "options", Object { { "baseURL", modelUrl + "/v1" } } }, { "models", Object { { "scripted", Object() } } } };
    return json::encode(
        Object { { "model", "loopback/scripted" }, { "provider", Object { { "loopback", provider } } } });
}

} // namespace

bool areRealToolsInstalled()
{
    return std::filesystem::exists(Path(ZELVIK_REAL_TOOLS) / "../installed.json");
}

std::vector<std::string> prepareToolHome(Path const& home, Path const& temporary, std::string const& modelUrl)
{
    linkPrograms(home / "bin");
    write(home / ".codex/auth.json", R"({"OPENAI_API_KEY":"dummy"})");
    write(home / ".codex/config.toml", codexSettings(modelUrl));
    write(home / ".local/share/opencode/auth.json", R"({"loopback":{"type":"api","key":"dummy"}})");
    write(home / ".config/opencode/opencode.json", openCodeSettings(modelUrl));
    return {
        "HOME=" + home.string(),
        "PATH=" + (home / "bin").string(),
        "TMPDIR=" + temporary.string(),
        "ANTHROPIC_BASE_URL=" + modelUrl,
        "CLAUDE_CODE_OAUTH_TOKEN=dummy",
        "CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC=1",
        "CLAUDE_CODE_MAX_RETRIES=0",
        "ENABLE_TOOL_SEARCH=false",
        "OPENCODE_DISABLE_MODELS_FETCH=1",
    };
}

std::vector<std::string> processesWithHome(Path const& home)
{
    std::vector<std::string> commands;
    for (auto const& process : ownProcesses()) {
        if (environmentOf(process.id, "HOME") == home)
            commands.push_back(fmt::format("{}", fmt::join(argumentsOf(process.id), " ")));
    }
    return commands;
}

bool isSaved(Path const& folder, std::string_view text, std::string_view nameEnd)
{
    std::error_code vanished;
    std::filesystem::recursive_directory_iterator file(folder, vanished);
    for (; file != std::filesystem::recursive_directory_iterator(); file.increment(vanished)) {
        if (file->path().native().ends_with(nameEnd) && !file->is_symlink(vanished) && file->is_regular_file(vanished)
            && readFile(file->path()).value_or("").contains(text))
            return true;
    }
    return false;
}

} // namespace zelvik::testing
