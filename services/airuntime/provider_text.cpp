/*
 * Turns a tool's text into what is stored and shown, in a fixed order: hide secrets, shorten
 * paths, then cut and trim. Cutting comes last so that a secret or path at the limit is still
 * recognised whole. Answers and streamed pieces share one helper with a higher limit, and JSON is
 * copied value by value so that only its texts change. The functions keep no state between calls.
 */
#include "services/airuntime/provider_text.h"

#include "base/text.h"
#include "lib/airuntimeprotocol/redaction.h"

#include <algorithm>

namespace zelvik::airuntime {

using namespace airuntimeprotocol;

namespace {

constexpr std::size_t maxAnswerSize = 100'000; // the ledger takes 256 KiB of JSON for an event

// Skips the drive and then compares without regard to case: 2 characters for "C:", 6 for "/mnt/c".
// Other paths that start with a slash skip everything, so they only match the exact spellings
// below. The closing slash in each name keeps "/homes/x" out.
bool isInUsersFolder(std::string_view path)
{
    auto const normalized = text::replaceAll(std::string(path), "\\", "/");
    std::string_view const whole = normalized;
    // "C:/Users/…", which is "/mnt/c/Users/…" inside WSL.
    std::size_t const drive = whole.starts_with("/mnt/") ? 6 : whole.starts_with('/') ? whole.size() : 2;
    // A path can be shorter than the offset, such as "/mnt/" with 5 characters against 6, and
    // substr() would throw.
    return text::toLower(whole.substr(std::min(drive, whole.size()))).starts_with("/users/")
        || whole.starts_with("/home/") || whole.starts_with("/root/") || whole.starts_with("/Users/");
}

// A route such as "/api/clock", a comment and a division look like paths too, so only the workspace and the users'
// folders count.
std::string sanitizeWhole(std::string_view text, std::vector<std::string> const& roots)
{
    // With a workspace, its "src/app.txt" comes out relative, "/home/ada/x" becomes "local path"
    // and "/etc/hosts" stays as written.
    return replaceAbsolutePaths(redactSecretValues(text), [&](std::string_view path) {
        auto const shown = RepositoryPathDisplay(path, roots);
        bool const isOutside = shown.starts_with("local path");
        return isOutside && !isInUsersFolder(path) ? std::string(path) : shown;
    });
}

std::vector<std::string> workspaceRoots(ExecutionRequest const& request)
{
    // The tool may name the workspace in either notation, so both count as roots.
    return { request.WorkingDirectory, request.NativeWorkingDirectory };
}

std::string bounded(std::string text, TextLimit limit)
{
    if (limit == TextLimit::Characters) {
        text.resize(text::firstCharacters(text, 8000).size());
        return text;
    }
    // NULs go first so that they don't use up the limit. The minimum below keeps resize() from
    // padding a short text with new ones.
    std::erase(text, '\0');
    text.resize(std::min<std::size_t>(text.size(), 16'000));
    return text;
}

// Leaves the white space alone, because streamed pieces are joined again. sanitizeAnswer() trims
// the result itself.
std::string sanitizePartOfAnswer(std::string_view text, ExecutionRequest const& request)
{
    auto answer = sanitizeWhole(text, workspaceRoots(request));
    std::erase(answer, '\0');
    answer.resize(text::firstBytes(answer, maxAnswerSize).size());
    return answer;
}

// The reader limits the depth.
void copySanitized(json::Reader& reader, json::Writer& writer, std::vector<std::string> const& roots)
{
    switch (reader.next()) {
    case json::Reader::Kind::Text:
        return writer.text(sanitizeWhole(reader.readText(), roots));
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
    // Numbers and null are copied as spelt, so 1.50 doesn't turn into 1.5.
    default:
        return writer.raw(reader.skipValue());
    }
}

} // namespace

std::string sanitizeText(std::string_view text, TextLimit limit)
{
    return std::string(text::trim(bounded(sanitizeWhole(text, {}), limit)));
}

std::string sanitizeTextKeepingPaths(std::string_view text)
{
    return std::string(text::trim(bounded(redactSecretValues(text), TextLimit::Characters)));
}

std::string sanitizeTextForWorkspace(std::string_view text, ExecutionRequest const& request)
{
    return std::string(text::trim(bounded(sanitizeWhole(text, workspaceRoots(request)), TextLimit::Bytes)));
}

std::vector<std::string> filesForUser(
    std::vector<std::string> const& paths, std::vector<std::string> const& workspaceRoots)
{
    constexpr std::size_t maxFiles = 100;
    std::vector<std::string> files;
    for (auto const& path : paths) {
        // One closing entry stands for the rest, so the result has at most 101 entries.
        if (files.size() == maxFiles) {
            files.push_back(fmt::format("and {} more", paths.size() - maxFiles));
            break;
        }
        if (!text::isBlank(path))
            files.push_back(SafeRepositoryRelativePath(path, workspaceRoots).value_or(path));
    }
    return files;
}

std::string sanitizeOutput(std::string_view text, TextLimit limit)
{
    // The stricter pass hides even short values: "password: abc" becomes "password=[redacted]",
    // which sanitizeText() alone would leave.
    return sanitizeText(sanitizeRuntimeSecrets(text), limit);
}

std::string sanitizeAnswer(std::string_view answer, ExecutionRequest const& request)
{
    // A tool without structured output is asked for JSON in its instructions.
    bool const isForProgram = request.Response.Format == "json" || request.Profile == "structured";
    // An answer that doesn't parse is treated as text, even when JSON was asked for.
    if (isForProgram && json::decode(answer))
        return sanitizeStructuredOutput({ std::string(answer) }, request);
    return std::string(text::trim(sanitizePartOfAnswer(answer, request)));
}

EventData completedAnswer(std::string answer, ExecutionRequest const& request)
{
    // Must come before the answer is moved from.
    auto shown = sanitizeAnswer(answer, request);
    return { .Text = std::move(shown), .FullText = std::move(answer) };
}

std::string sanitizeDeltaForWorkspace(std::string_view text, ExecutionRequest const& request)
{
    // The original is passed along to restore the break at the edge of a replaced piece: "/home/x"
    // becomes " local path", so it doesn't stick to the word before.
    return PreserveRedactedDeltaBoundary(text, sanitizePartOfAnswer(text, request));
}

std::string sanitizeStructuredOutput(json::Raw const& output, ExecutionRequest const& request)
{
    json::Reader reader(output.text);
    json::Writer writer({ .escapeMarkup = false });
    // Escaping markup would rewrite the "<" in texts that hold HTML.
    copySanitized(reader, writer, workspaceRoots(request));
    return writer.take();
}

} // namespace zelvik::airuntime
