#include "permission/signals.h"

#include "base/text.h"

#include <algorithm>
#include <filesystem>
#include <re2/re2.h>

namespace zelvik::permission {

namespace {

struct Patterns {
    RE2 reNetworkCommand { R"(\b(?:curl|wget|nc|ncat|telnet|ssh|scp|sftp|rsync|ftp)\b)" };
    RE2 reAbsSystemPath { R"((^|\s)/(usr|etc|bin|sbin|var|root|opt|lib|boot|dev|sys|proc|home)\b)" };
    RE2 reWindowsAbsPath { R"(^[A-Za-z]:[/\\])" };
};

// Compiled on first use: a stdio bridge never needs them.
Patterns const& patterns()
{
    static Patterns const& compiled = *new Patterns; // never destroyed; requests may still be judged at the exit
    return compiled;
}

// Matched against the whole path, so src/secretary.go counts too.
bool pathLooksSecret(std::string_view text)
{
    constexpr std::string_view secretPathMarkers[] = { ".env", ".ssh", ".aws", ".gcp", "credentials", ".netrc",
        "id_rsa", "id_ed25519", ".pem", ".key", ".git-credentials", ".npmrc", ".pypirc", ".kube", "secret" };
    auto const lower = text::toLowerUnicode(text);
    return std::ranges::any_of(secretPathMarkers, [&](auto marker) { return lower.contains(marker); });
}

bool commandTouchesOutside(std::string_view command)
{
    return command.contains('~') || command.contains("$HOME") || RE2::PartialMatch(command, patterns().reAbsSystemPath);
}

std::string withForwardSlashes(std::string_view path)
{
    return text::replaceAll(std::string(path), "\\", "/");
}

bool permissionPathIsAbs(std::string_view path)
{
    return path.starts_with('/') || path.starts_with('\\') || RE2::PartialMatch(path, patterns().reWindowsAbsPath);
}

bool isWindowsStyle(std::string_view path)
{
    return path.contains('\\') || RE2::PartialMatch(path, patterns().reWindowsAbsPath);
}

// Resolves "." and "..", and removes repeated and trailing slashes.
std::string cleanPermissionPath(std::string_view path)
{
    auto cleaned = std::filesystem::path(withForwardSlashes(path)).lexically_normal().string();
    if (cleaned.size() > 1 && cleaned.ends_with('/'))
        cleaned.pop_back();
    return cleaned.empty() ? "." : cleaned;
}

std::string_view firstWord(std::string_view text)
{
    for (auto rest = text; !rest.empty();) {
        auto const position = text.size() - rest.size();
        if (text::isSpace(text::takeCharacter(rest)))
            return text.substr(0, position);
    }
    return text;
}

// The program that a command runs, behind its environment assignments: npm in "CI=1 npm test".
std::string_view commandHead(std::string_view command)
{
    while (!(command = text::trim(command)).empty()) {
        auto const word = firstWord(command);
        auto const name = word.substr(0, word.find('='));
        if (name.empty() || name.size() == word.size() || name.find_first_of("/\\") != name.npos)
            return word;
        command.remove_prefix(word.size());
    }
    return {};
}

std::string_view textOf(json::Object const& input, std::string_view key)
{
    auto const entry = input.find(key);
    auto const* text = entry == input.end() ? nullptr : entry->second.text();
    return text ? std::string_view(*text) : std::string_view();
}

} // namespace

std::string_view classifyPath(std::string_view path, std::string_view worktree)
{
    if (pathLooksSecret(path))
        return pathScope::secrets;
    if (worktree.empty())
        return pathScope::outsideWorktree;
    auto root = cleanPermissionPath(worktree);
    auto target = cleanPermissionPath(permissionPathIsAbs(path) ? std::string(path) : fmt::format("{}/{}", root, path));
    if (isWindowsStyle(path) || isWindowsStyle(worktree)) {
        root = text::toLowerUnicode(root);
        target = text::toLowerUnicode(target);
    }
    return target == root || target.starts_with(root + "/") ? pathScope::insideWorktree : pathScope::outsideWorktree;
}

permissionSignals deriveSignals(std::string_view tool, json::Object const& input, std::string_view worktree)
{
    permissionSignals signals { .Tool = std::string(tool) };
    if (isTool(tool, { "Bash" })) {
        signals.Command = textOf(input, "command");
        signals.Network = RE2::PartialMatch(signals.Command, patterns().reNetworkCommand);
        if (pathLooksSecret(signals.Command))
            signals.PathScopes.emplace_back(pathScope::secrets);
        signals.PathScopes.emplace_back(
            commandTouchesOutside(signals.Command) ? pathScope::outsideWorktree : pathScope::insideWorktree);
        return signals;
    }
    if (isTool(tool, { "WebFetch", "web_fetch", "WebSearch", "web_search" })) {
        signals.Network = true;
        return signals;
    }
    for (auto const* key : { "file_path", "path", "notebook_path", "filePath" }) {
        if (auto const path = textOf(input, key); !path.empty())
            signals.PathScopes.emplace_back(classifyPath(path, worktree));
    }
    if (auto const paths = input.find("paths"); paths != input.end() && paths->second.array()) {
        for (auto const& path : *paths->second.array()) {
            if (path.text() && !text::isBlank(*path.text()))
                signals.PathScopes.emplace_back(classifyPath(*path.text(), worktree));
        }
    }
    signals.WriteSize = std::ssize(textOf(input, "content"));
    return signals;
}

std::string_view primaryScope(permissionSignals const& signals)
{
    for (auto const* scope : { pathScope::secrets, pathScope::outsideWorktree }) {
        if (std::ranges::count(signals.PathScopes, scope) > 0)
            return scope;
    }
    return pathScope::insideWorktree;
}

std::string sessionSignature(permissionSignals const& signals)
{
    if (isTool(signals.Tool, { "Bash" }))
        return fmt::format("Bash:{}:{}", commandHead(signals.Command), primaryScope(signals));
    return fmt::format("{}:{}", signals.Tool, primaryScope(signals));
}

bool isTool(std::string_view name, std::vector<std::string> const& tools)
{
    return std::ranges::any_of(tools, [&](auto const& tool) { return text::equalsIgnoringCase(tool, name); });
}

bool isReadOnlyTool(std::string_view name)
{
    return isTool(text::trim(name), readOnlyTools);
}

} // namespace zelvik::permission
