#include "services/airuntime/adapters/opencode/bounded_text.h"

#include "base/text.h"
#include "lib/airuntimeprotocol/redaction.h"

namespace zelvik::airuntime::opencode {

using namespace airuntimeprotocol;

namespace {
constexpr std::size_t characterLimit = 8000;
}

std::string boundedText(std::string_view text)
{
    auto const redacted = sanitizeRuntimeSecrets(text);
    return std::string(text::trim(text::firstCharacters(redacted, characterLimit)));
}

std::string boundedTextForWorkspace(std::string_view text, ExecutionRequest const& request)
{
    return std::string(text::trim(boundedDeltaForWorkspace(text, request)));
}

std::string boundedDeltaForWorkspace(std::string_view text, ExecutionRequest const& request)
{
    std::vector<std::string> const roots { request.WorkingDirectory, request.NativeWorkingDirectory };
    auto const shown = replaceAbsolutePaths(
        sanitizeRuntimeSecrets(text), [&](std::string_view path) { return RepositoryPathDisplay(path, roots); });
    return PreserveRedactedDeltaBoundary(text, std::string(text::firstCharacters(shown, characterLimit)));
}

} // namespace zelvik::airuntime::opencode
