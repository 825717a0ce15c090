#include "permission/signals.h"

#include "base/text.h"
#include "permission/tool_names.h"

#include <algorithm>
#include <re2/re2.h>

namespace zelvik::permission {
namespace {

// Parts of names that mark a path or a command as one that touches credentials.
constexpr std::string_view secretPathMarkers[] = { ".env", ".ssh", ".aws", ".gcp", "credentials", ".netrc", "id_rsa",
    "id_ed25519", ".pem", ".key", ".git-credentials", ".npmrc", ".pypirc", ".kube", "secret" };

constexpr std::string_view webTools[] = { "WebFetch", "web_fetch", "WebSearch", "web_search" };

struct Patterns {
    RE2 networkCommand { R"(\b(?:curl|wget|nc|ncat|telnet|ssh|scp|sftp|rsync|ftp)\b)" };
    RE2 absoluteSystemPath { R"((^|\s)/(usr|etc|bin|sbin|var|root|opt|lib|boot|dev|sys|proc|home)\b)" };
};

Patterns const& patterns()
{
    static Patterns const compiled;
    return compiled;
}

bool pathLooksSecret(std::string_view text)
{
    auto const lower = text::toLower(text);
    return std::ranges::any_of(secretPathMarkers, [&](auto marker) { return lower.contains(marker); });
}

bool commandTouchesOutside(std::string_view command)
{
    return command.contains('~') || command.contains("$HOME")
        || RE2::PartialMatch(command, patterns().absoluteSystemPath);
}

bool hasDriveLetter(std::string_view path)
{
    return path.size() > 2 && std::isalpha(static_cast<unsigned char>(path[0])) && path[1] == ':'
        && (path[2] == '/' || path[2] == '\\');
}

bool isWindowsPath(std::string_view path)
{
    return path.contains('\\') || hasDriveLetter(path);
}

// With forward slashes, and without "." and, as far as possible, ".." elements. Looks at the text only.
std::string cleanPermissionPath(std::string_view path)
{
    auto const slashed = text::replaceAll(std::string(path), "\\", "/");
    bool const isRooted = slashed.starts_with('/');
    std::vector<std::string> elements;
    for (auto const element : text::split(slashed, '/')) {
        if (element.empty() || element == ".")
            continue;
        bool const hasParent = !elements.empty() && elements.back() != "..";
        if (element != ".." || (!hasParent && !isRooted))
            elements.emplace_back(element);
        else if (hasParent)
            elements.pop_back();
    }
    auto const cleaned = (isRooted ? "/" : "") + text::join(elements, "/");
    return cleaned.empty() ? "." : cleaned;
}

// The program of a command line, behind assignments such as CI=1.
std::string_view commandHead(std::string_view command)
{
    while (true) {
        command = text::trim(command);
        auto const word = command.substr(0, command.find_first_of(" \t\r\n\v\f"));
        auto const equals = word.find('=');
        bool const isAssignment
            = equals != word.npos && equals > 0 && word.substr(0, equals).find_first_of("/\\") == word.npos;
        if (!isAssignment)
            return word;
        command.remove_prefix(word.size());
    }
}

std::string_view textAt(json::Object const& input, std::string_view key)
{
    auto const found = input.find(key);
    auto const* text = found == input.end() ? nullptr : found->second.text();
    return text ? std::string_view(*text) : std::string_view();
}

permissionSignals commandSignals(std::string_view command)
{
    permissionSignals signals { .Command = std::string(command) };
    signals.Network = RE2::PartialMatch(command, patterns().networkCommand);
    if (pathLooksSecret(command))
        signals.PathScopes.emplace_back(PathScope::secrets);
    signals.PathScopes.emplace_back(
        commandTouchesOutside(command) ? PathScope::outsideWorktree : PathScope::insideWorktree);
    return signals;
}

permissionSignals fileSignals(json::Object const& input, std::string_view worktree)
{
    permissionSignals signals;
    auto const add = [&](std::string_view path) {
        signals.Paths.emplace_back(path);
        signals.PathScopes.emplace_back(classifyPath(path, worktree));
    };
    // "filepath" is OpenCode's spelling.
    for (auto const key : { "file_path", "path", "notebook_path", "filePath", "filepath" }) {
        if (auto const path = textAt(input, key); !path.empty())
            add(path);
    }
    if (auto const paths = input.find("paths"); paths != input.end() && paths->second.array()) {
        for (auto const& path : *paths->second.array()) {
            if (path.text() && !text::isBlank(*path.text()))
                add(*path.text());
        }
    }
    signals.WriteSize = std::int64_t(textAt(input, "content").size());
    return signals;
}

} // namespace

permissionSignals deriveSignals(std::string_view tool, json::Object const& input, std::string_view worktree)
{
    permissionSignals signals;
    if (text::equalsIgnoringCase(tool, "Bash"))
        signals = commandSignals(textAt(input, "command"));
    else if (isAmongTools(tool, webTools))
        signals.Network = true;
    else
        signals = fileSignals(input, worktree);
    signals.Tool = tool;
    return signals;
}

std::string_view classifyPath(std::string_view path, std::string_view worktree)
{
    if (pathLooksSecret(path))
        return PathScope::secrets;
    if (worktree.empty())
        return PathScope::outsideWorktree;

    auto root = cleanPermissionPath(worktree);
    bool const isAbsolute = path.starts_with('/') || path.starts_with('\\') || hasDriveLetter(path);
    auto target = cleanPermissionPath(isAbsolute ? std::string(path) : fmt::format("{}/{}", root, path));
    if (isWindowsPath(path) || isWindowsPath(worktree)) {
        root = text::toLower(root);
        target = text::toLower(target);
    }
    if (!root.ends_with('/'))
        root += '/';
    return (target + "/").starts_with(root) ? PathScope::insideWorktree : PathScope::outsideWorktree;
}

std::string_view primaryScope(permissionSignals const& signals)
{
    for (std::string_view const scope : { PathScope::secrets, PathScope::outsideWorktree }) {
        if (std::ranges::count(signals.PathScopes, scope))
            return scope;
    }
    return PathScope::insideWorktree;
}

std::string sessionSignature(permissionSignals const& signals)
{
    if (text::equalsIgnoringCase(signals.Tool, "Bash"))
        return fmt::format("Bash:{}:{}", commandHead(signals.Command), primaryScope(signals));
    return fmt::format("{}:{}", signals.Tool, primaryScope(signals));
}

bool isReadOnlyTool(std::string_view name)
{
    return isAmongTools(text::trim(name), readOnlyTools);
}

} // namespace zelvik::permission
