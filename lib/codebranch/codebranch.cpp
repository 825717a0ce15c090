/*
 * Turns free text into parts of branch names and recognises protected branches; Slug, and through
 * it deriveBranchName, relies on hyphenate for the characters and the length.
 */
#include "lib/codebranch/codebranch.h"

#include "base/crypto.h"
#include "base/text.h"

namespace zelvik::codebranch {

std::string hyphenate(std::string_view text, std::size_t limit)
{
    std::string result;
    for (char const c : text::toLower(text)) {
        if (text::isAlphanumericOr({ &c, 1 }, ""))
            result += c;
        else if (!result.empty() && result.back() != '-')
            result += '-';
        // One character past the limit is enough, as everything after it would be cut off.
        if (result.size() > limit)
            break;
    }
    // The cut can leave a hyphen at the end, so the trimming must come after it.
    result.resize(std::min(result.size(), limit));
    return std::string(text::trimRight(result, "-"));
}

std::string Slug(std::string_view task)
{
    auto const slug = hyphenate(task, 32);
    return slug.empty() ? "task" : slug;
}

Result<std::string> deriveBranchName(std::string_view task, std::uint64_t runNumber)
{
    return fmt::format("zelvik-agent/{}-{}-{}", Slug(task), runNumber, TRY(crypto::newUuid()));
}

bool isProtectedBranch(std::string_view branch)
{
    return text::isOneOf(
        text::toLower(text::trim(branch)), { "main", "master", "trunk", "develop", "prod", "production" });
}

} // namespace zelvik::codebranch
