/*
 * Boils a workspace down to one SHA-256 digest, so that two calls show whether its contents
 * changed in between. In a git work tree, the digest takes in HEAD, the diff against it and the
 * untracked files; elsewhere, it takes in the files found by walking the folder. Both ways end in
 * hashAll(), which feeds the listed paths to the same digest in sorted order. An error while
 * hashing ends the call without a digest.
 */
#include "completions/workspace_fingerprint.h"

#include "base/crypto.h"
#include "base/text.h"
#include "git/git.h"
#include "platform/large_file.h"

#include <algorithm>

namespace zelvik::completions {

namespace fs = std::filesystem;
using namespace std::string_view_literals;
using text::quote;

namespace {

Result<> hashLifecycleWorkspacePath(
    Context const& context, crypto::Sha256& digest, Path const& workspace, std::string_view name)
{
    // Normalising comes first, so that a detour can't hide the way out: "a/../../b" becomes "../b"
    // and is refused, while "a/../b" becomes "b".
    auto const path = Path(name).lexically_normal();
    if (path.empty() || path == "." || path.is_absolute() || *path.begin() == "..")
        return fail("workspace path escapes its root: {}", quote(name));
    auto const file = workspace / path;
    std::error_code failure;
    auto const status = fs::symlink_status(file, failure);
    if (failure)
        return fail("inspect workspace path {}: {}", quote(name), failure.message());

    digest.add(path.generic_string());
    // Without this NUL, a file "a" holding "b1" and a file "ab" holding "1" would add the same
    // bytes. The sv suffix keeps the NUL as part of the literal.
    digest.add("\0"sv);
    if (fs::is_symlink(status)) {
        auto const target = fs::read_symlink(file, failure);
        if (failure)
            return fail("read workspace symlink {}: {}", quote(name), failure.message());
        digest.add("symlink\0"sv);
        digest.add(target.native());
        return {};
    }
    // Pipes must be refused before they are opened, since reading one could wait forever for a
    // writer.
    if (!fs::is_regular_file(status))
        return fail("workspace path {} is not a regular file", quote(name));
    auto const addPiece = [&](std::string_view piece) {
        digest.add(piece);
        return Result<>();
    };
    if (auto const read = readInPieces(context, file, addPiece); !read)
        return fail(read.error().within("read workspace file " + quote(name)));
    digest.add("\0"sv);
    return {};
}

Result<> hashAll(Context const& context, crypto::Sha256& digest, Path const& workspace, std::vector<std::string> names)
{
    // Directory iteration has no set order, so unsorted names could give unchanged files another
    // digest.
    std::ranges::sort(names);
    for (auto const& name : names)
        TRY(hashLifecycleWorkspacePath(context, digest, workspace, name));
    return {};
}

Result<> hashRepository(Context const& context, crypto::Sha256& digest, Path const& folder)
{
    auto const head = TRY(within("read workspace HEAD", git::gitRun(context, folder, { "rev-parse", "HEAD" })));
    digest.add("head\0"sv);
    digest.add(text::trim(head));
    digest.add("\0"sv);

    // A diff against HEAD covers staged and unstaged changes alike. With --no-ext-diff, a
    // configured diff program can't replace git's own output.
    digest.add("diff\0"sv);
    TRY(within("read tracked workspace diff",
        git::gitStream(context, folder, { "diff", "--binary", "--no-ext-diff", "HEAD", "--" },
            [&](std::string_view piece) { digest.add(piece); })));
    digest.add("\0"sv);

    auto const untracked = TRY(within("list untracked workspace files",
        git::gitRun(context, folder, { "ls-files", "--others", "--exclude-standard", "-z" })));
    std::vector<std::string> names;
    // With -z, git ends each name with a NUL, so the last piece of the split is empty.
    for (auto const name : text::split(untracked, '\0')) {
        if (!name.empty())
            names.emplace_back(name);
    }
    return hashAll(context, digest, folder, std::move(names));
}

Result<> hashFolder(Context const& context, crypto::Sha256& digest, Path const& folder)
{
    std::vector<std::string> names;
    std::error_code failure;
    fs::recursive_directory_iterator entry(folder, failure);
    // A failed increment() also ends the iteration, so failure is checked again after the loop: a
    // partial list must not be hashed.
    for (; !failure && entry != fs::recursive_directory_iterator(); entry.increment(failure)) {
        TRY(context.check());
        auto const type = entry->symlink_status(failure).type();
        if (failure)
            break;
        // A link to a folder is listed like a file, not entered. Only a .git folder at the top is
        // left out.
        if (type != fs::file_type::directory)
            names.push_back(entry->path().lexically_relative(folder));
        else if (entry.depth() == 0 && entry->path().filename() == ".git")
            entry.disable_recursion_pending();
    }
    if (failure)
        return fail("read workspace: {}", failure.message());
    return hashAll(context, digest, folder, std::move(names));
}

} // namespace

Result<std::string> lifecycleWorkspaceFingerprint(Context const& context, std::string_view folder)
{
    Path const workspace = text::trim(folder);
    if (workspace.empty())
        return fail("workspace is required");
    std::error_code failure;
    auto const status = fs::status(workspace, failure);
    if (!fs::exists(status))
        return fail("{}: {}", workspace.native(), failure.message());
    if (!fs::is_directory(status))
        return fail("workspace is not a directory");

    crypto::Sha256 digest;
    // If git fails, the folder is hashed as an ordinary one. Cancellation can look the same, so
    // the context is checked before that choice.
    auto const insideWorkTree = git::gitRun(context, workspace, { "rev-parse", "--is-inside-work-tree" });
    TRY(context.check());
    if (insideWorkTree && text::trim(*insideWorkTree) == "true")
        TRY(hashRepository(context, digest, workspace));
    else
        TRY(hashFolder(context, digest, workspace));
    return digest.hex();
}

} // namespace zelvik::completions
