#include "lib/bridge/bridge_folders.h"

#include "base/text.h"

namespace zelvik {

namespace {

struct Folder {
    std::string BridgeFolders::*text;
    std::string_view variable;
    Result<Path> BridgePaths::*base;
    std::string_view path;
};

constexpr Folder folders[] = {
    { &BridgeFolders::llama_dir, "LLAMA_DIR", &BridgePaths::program_folder, "llama" },
    { &BridgeFolders::whisper_dir, "WHISPER_DIR", &BridgePaths::program_folder, "whisper" },
    { &BridgeFolders::bundled_models_dir, "ZELVIK_BUNDLED_MODELS_DIR", &BridgePaths::program_folder, "bundled-models" },
    { &BridgeFolders::opencode_dir, "OPENCODE_DIR", &BridgePaths::program_folder, "opencode" },
    { &BridgeFolders::claude_helper_dir, "ZELVIK_CLAUDE_HELPER_DIR", &BridgePaths::program_folder, "claude-helper" },
    { &BridgeFolders::claude_cli_cache_dir, "ZELVIK_CLAUDE_CLI_CACHE_DIR", &BridgePaths::local_data_folder,
        "claude-cli" },
    { &BridgeFolders::tools_dir, "ZELVIK_TOOLS_DIR", &BridgePaths::program_folder,
        "tools/host/x86_64-pc-windows-msvc" },
    { &BridgeFolders::wsl_tools_dir, "ZELVIK_WSL_TOOLS_DIR", &BridgePaths::program_folder,
        "tools/wsl/x86_64-unknown-linux-musl" },
};

} // namespace

BridgeFolders BridgeFolders::resolve(BridgePaths const& paths)
{
    BridgeFolders resolved;
    for (auto const& [text, variable, base, path] : folders) {
        auto const& folder = paths.*base;
        if (folder && text::isValidUtf8(folder->native()))
            resolved.*text = *folder / path;
    }
    return resolved;
}

std::vector<std::string> BridgeFolders::environment() const
{
    std::vector<std::string> entries;
    for (auto const& folder : folders)
        entries.push_back(fmt::format("{}={}", folder.variable, this->*folder.text));
    return entries;
}

} // namespace zelvik
