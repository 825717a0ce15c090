#include "services/airuntime/provider_text.h"

#include "base/text.h"
#include "lib/airuntimeprotocol/redaction.h"

#include <algorithm>

namespace zelvik::airuntime {

using namespace airuntimeprotocol;

namespace {

constexpr std::string_view userFolders[] = { "/home/", "/root/", "/Users/", "/mnt/" };

std::string sanitizeWhole(std::string_view text, std::vector<std::string> const& roots)
{
    auto const display = [&](std::string_view path) { return RepositoryPathDisplay(path, roots); };
    return replaceAbsolutePaths(redactSecretAssignments(text), display);
}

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
    return bounded(sanitizeWhole(text, roots), limit);
}

std::vector<std::string> workspaceRoots(ExecutionRequest const& request)
{
    return { request.WorkingDirectory, request.NativeWorkingDirectory };
}

// Programs read structured output. A route such as "/api/clock" or a comment in a style sheet looks like a path but
// must stay as it is, so only the workspace and the users' folders count.
std::string sanitizeValue(std::string_view text, std::vector<std::string> const& roots)
{
    auto const display = [&](std::string_view path) {
        bool const isInUserFolder = !path.starts_with('/') // a Windows path
            || std::ranges::any_of(userFolders, [&](std::string_view folder) { return path.starts_with(folder); });
        return isInUserFolder || SafeRepositoryRelativePath(path, roots) ? RepositoryPathDisplay(path, roots)
                                                                         : std::string(path);
    };
    return replaceAbsolutePaths(redactSecretAssignments(text), display);
}

// The reader limits the depth.
void copySanitized(json::Reader& reader, json::Writer& writer, std::vector<std::string> const& roots)
{
    switch (reader.next()) {
    case json::Reader::Kind::Text:
        return writer.text(sanitizeValue(reader.readText(), roots));
    case json::Reader::Kind::List:
        writer.open('[');
        for (reader.enter('['); reader.more(']');) {
            writer.element();
            copySanitized(reader, writer, roots);
        }
        return writer.close(']');
    case json::Reader::Kind::Map:
        writer.open('{');
        for (reader.enter('{'); reader.more('}');) {
            writer.key(reader.readKey());
            copySanitized(reader, writer, roots);
        }
        return writer.close('}');
    default:
        return writer.raw(reader.skipValue());
    }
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

std::string sanitizeAnswer(std::string_view answer, ExecutionRequest const& request, TextLimit limit)
{
    // A tool without structured output is asked for JSON in its instructions.
    bool const isForProgram = request.Response.Format == "json" || request.Profile == "structured";
    if (isForProgram && json::decode(answer))
        return sanitizeStructuredOutput({ std::string(answer) }, request);
    return sanitizeTextForWorkspace(answer, request, limit);
}

EventData completedAnswer(std::string answer, ExecutionRequest const& request, TextLimit limit)
{
    auto shown = sanitizeAnswer(answer, request, limit);
    return { .Text = std::move(shown), .FullText = std::move(answer) };
}

std::string sanitizeTextForWorkspace(std::string_view text, ExecutionRequest const& request, TextLimit limit)
{
    return std::string(text::trim(sanitizeTextValueForWorkspace(text, workspaceRoots(request), limit)));
}

std::string sanitizeDeltaForWorkspace(std::string_view text, ExecutionRequest const& request, TextLimit limit)
{
    return PreserveRedactedDeltaBoundary(text, sanitizeTextValueForWorkspace(text, workspaceRoots(request), limit));
}

std::string sanitizeStructuredOutput(json::Raw const& output, ExecutionRequest const& request)
{
    json::Reader reader(output.text);
    json::Writer writer({ .escapeMarkup = false });
    copySanitized(reader, writer, workspaceRoots(request));
    return writer.take();
}

} // namespace zelvik::airuntime
