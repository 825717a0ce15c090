#include "services/airuntime/provider_text.h"

#include "base/text.h"
#include "lib/airuntimeprotocol/redaction.h"

namespace zelvik::airuntime {

using namespace airuntimeprotocol;

namespace {

std::string bounded(std::string text, TextLimit limit)
{
    if (limit == TextLimit::Characters) {
        text.resize(text::firstCharacters(text, 8000).size());
        return text;
    }
    std::erase(text, '\0');
    text.resize(std::min<std::size_t>(text.size(), 16'000));
    return text;
}

std::string sanitizeTextValueForWorkspace(std::string_view text, std::vector<std::string> const& roots, TextLimit limit)
{
    auto const display = [&](std::string_view path) { return RepositoryPathDisplay(path, roots); };
    return bounded(replaceAbsolutePaths(redactSecretAssignments(text), display), limit);
}

std::vector<std::string> workspaceRoots(ExecutionRequest const& request)
{
    return { request.WorkingDirectory, request.NativeWorkingDirectory };
}

} // namespace

std::string sanitizeText(std::string_view text, TextLimit limit)
{
    return std::string(text::trim(sanitizeTextValueForWorkspace(text, {}, limit)));
}

std::string sanitizeTextKeepingPaths(std::string_view text, TextLimit limit)
{
    return std::string(text::trim(bounded(redactSecretAssignments(text), limit)));
}

std::string sanitizeTextForWorkspace(std::string_view text, ExecutionRequest const& request, TextLimit limit)
{
    return std::string(text::trim(sanitizeTextValueForWorkspace(text, workspaceRoots(request), limit)));
}

std::string sanitizeDeltaForWorkspace(std::string_view text, ExecutionRequest const& request, TextLimit limit)
{
    return PreserveRedactedDeltaBoundary(text, sanitizeTextValueForWorkspace(text, workspaceRoots(request), limit));
}

} // namespace zelvik::airuntime
