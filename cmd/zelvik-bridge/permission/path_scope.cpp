#include "permission/path_scope.h"

#include "base/text.h"

#include <algorithm>
#include <filesystem>
#include <fmt/format.h>
#include <optional>

namespace zelvik::permission {
namespace {

// Parts of names that mark a path or a command as one that touches credentials.
constexpr std::string_view secretPathMarkers[] = { ".env", ".ssh", ".aws", ".gcp", "credentials", ".netrc", "id_rsa",
    "id_ed25519", ".pem", ".key", ".git-credentials", ".npmrc", ".pypirc", ".kube", "secret" };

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

// Where an absolute path leads. Unlike the standard library's functions, this also follows a link to a file that does
// not exist yet, as writing to it would create that file.
std::string followLinks(std::string const& path)
{
    namespace fs = std::filesystem;
    fs::path reached = "/";
    std::vector<std::string> rest; // the next element last
    auto const add = [&](std::string const& more) {
        auto const elements = text::split(more, '/');
        rest.insert(rest.end(), elements.rbegin(), elements.rend());
    };
    add(path);
    for (int links = 0; !rest.empty();) {
        auto const element = std::move(rest.back());
        rest.pop_back();
        if (element.empty() || element == ".")
            continue;
        if (element == "..") {
            reached = reached.parent_path();
            continue;
        }
        std::error_code isNoLink;
        auto const target = fs::read_symlink(reached / element, isNoLink);
        if (isNoLink || ++links > 40) { // as many as Linux follows
            reached /= element;
            continue;
        }
        if (target.is_absolute())
            reached = "/";
        add(target.native());
    }
    return reached.native();
}

// Some file systems ignore case, dots and blanks at the end, or what follows a colon, and give files a short name too.
bool isGitFolder(std::string_view element)
{
    element = text::trimRight(element.substr(0, element.find(':')), ". ");
    return text::equalsIgnoringCase(element, ".git") || text::equalsIgnoringCase(element, "git~1");
}

bool leadsIntoGitFolder(std::string_view path)
{
    return std::ranges::any_of(text::split(path, '/'), isGitFolder);
}

// What follows the folder in the path; nothing if the path lies elsewhere.
std::optional<std::string_view> pathInside(std::string_view folder, std::string_view path)
{
    folder = text::trimRight(folder, "/");
    if (!path.starts_with(folder) || (path.size() > folder.size() && path[folder.size()] != '/'))
        return std::nullopt;
    return path.substr(folder.size());
}

} // namespace

bool pathLooksSecret(std::string_view text)
{
    auto const lower = text::toLower(text);
    return std::ranges::any_of(secretPathMarkers, [&](auto marker) { return lower.contains(marker); });
}

std::string_view classifyPath(std::string_view path, std::string_view worktree, PathUse use)
{
    if (pathLooksSecret(path))
        return PathScope::secrets;
    if (worktree.empty())
        return PathScope::outsideWorktree;

    auto root = cleanPermissionPath(worktree);
    bool const isAbsolute = path.starts_with('/') || path.starts_with('\\') || hasDriveLetter(path);
    auto const named = isAbsolute ? std::string(path) : fmt::format("{}/{}", root, path);
    auto target = cleanPermissionPath(named);
    if (isWindowsPath(path) || isWindowsPath(worktree)) {
        root = text::toLower(root);
        target = text::toLower(target);
    }
    auto const inside = pathInside(root, target);
    if (!inside || leadsIntoGitFolder(*inside))
        return PathScope::outsideWorktree;
    if (!root.starts_with('/')) // a folder of another system, whose links can't be followed here
        return PathScope::insideWorktree;

    auto const realRoot = followLinks(cleanPermissionPath(worktree));
    std::filesystem::path const full = text::replaceAll(named, "\\", "/");
    bool const keepsLink = use == PathUse::Remove && !full.filename().empty() && full.filename() != "..";
    auto const realTarget
        = keepsLink ? followLinks(full.parent_path()) + "/" + full.filename().native() : followLinks(full);
    auto const reallyInside = pathInside(realRoot, realTarget);
    if (!reallyInside && pathLooksSecret(realTarget))
        return PathScope::secrets;
    if (leadsIntoGitFolder(reallyInside.value_or(realTarget)) || (!reallyInside && use != PathUse::Read))
        return PathScope::outsideWorktree;
    return PathScope::insideWorktree;
}

} // namespace zelvik::permission
