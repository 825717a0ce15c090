/*
 * Reads a repository's rules from a git revision and not from the checked-out files, so that
 * changes in the working folder have no effect. The branch name is checked and resolved once, and
 * both the rules folder and CLAUDE.md are then read from that same base.
 */
#include "lifecycle/base_conventions.h"

#include "base/text.h"
#include "git/workspace.h"

namespace zelvik::lifecycle {

namespace {

// The trimmed content; empty if the revision has no such file.
std::string gitShowFile(Context const& context, Path const& folder, std::string_view revision, std::string_view path)
{
    auto const content = git::gitRun(context, folder, { "show", fmt::format("{}:{}", revision, path) });
    return std::string(text::trim(content.value_or("")));
}

// The slash after "rules" lists what is directly in the folder, nothing deeper. With --full-tree
// the paths start at the root even if the given folder is further down.
std::string readBaseRulesDir(Context const& context, Path const& folder, std::string const& base)
{
    // With -z, names are not quoted.
    auto const listed = git::gitRun(context, folder, { "ls-tree", "--full-tree", "--name-only", "-z", base, "rules/" });
    if (!listed)
        return {};
    std::string rules;
    for (auto const path : text::split(*listed, '\0')) {
        if (!path.ends_with(".md"))
            continue;
        // Files with only blank text get no heading.
        if (auto const content = gitShowFile(context, folder, base, path); !content.empty())
            rules += fmt::format("### {}\n{}\n\n", path, content);
    }
    return rules;
}

} // namespace

BaseConventions readBaseReviewCriteria(Context const& context, Path const& folder, std::string_view baseBranch)
{
    baseBranch = text::trim(baseBranch);
    // Checked before git sees the name, as "--help" would be read as an option.
    if (baseBranch.empty() || git::isUnsafeName(baseBranch))
        return {};
    auto const base = git::resolveBase(context, folder, baseBranch);
    return { readBaseRulesDir(context, folder, base), gitShowFile(context, folder, base, "CLAUDE.md") };
}

} // namespace zelvik::lifecycle
