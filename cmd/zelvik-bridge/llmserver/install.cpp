/*
 * Installs a catalogue entry in the registry folder: the model first, then the projector if the
 * entry is a vision model, then a check that the result is still wanted. Install runs these steps
 * and passes their progress and errors to the callback. A projector's error is held back until
 * checkInstalled has run, because that check may have to remove both files. If only the projector
 * fails, the model stays.
 */
#include "llmserver/install.h"

#include "base/text.h"
#include "net/download.h"

#include <algorithm>

namespace zelvik::llmserver {

namespace {

// The catalogue comes from outside, and its id and format become a file name.
Result<> checkNamePart(std::string_view key, std::string_view value)
{
    // The parameter is unsigned so that the bytes of non-ASCII letters don't count as negative and
    // thus as control characters.
    auto const forbidden = [](unsigned char c) { return c < 0x20 || c == 0x7f || c == '/' || c == '\\' || c == ':'; };
    // An empty value passes: an empty format is allowed, and installModel has refused an empty id
    // before.
    if (std::ranges::any_of(value, forbidden) || value == "." || value == "..")
        return fail("install: manifest entry has an invalid {}: {}", key, text::quote(value));
    return {};
}

// The returned function keeps a reference to onProgress, which must outlive the download.
// Install's local variable report does.
auto reportAs(std::string file, OnProgress const& onProgress)
{
    return [file = std::move(file), &onProgress](http::DownloadProgress const& progress) {
        onProgress({ file, std::string(toString(progress.phase)), progress.bytes, progress.total, progress.percent });
    };
}

Result<> checkNameIsFree(std::vector<SourceDir> const& folders, std::string const& id)
{
    // The registry folder is left out, or a resumed or repeated install would be blocked by its
    // own files.
    if (isNameTaken(folders, id, Source::Registry))
        return fail("another installed model is named {}; delete it first", id);
    return {};
}

Path modelPathOf(std::vector<SourceDir> const& folders, ManifestModel const& entry)
{
    // Without a format the name ends in ".gguf"; the format "bin" gives "id.bin", which is listed
    // as a speech model.
    return folderOf(folders, Source::Registry)
        / (entry.id + (entry.format.empty() ? std::string(modelSuffix) : "." + entry.format));
}

Result<> installModel(
    Context const& context, std::vector<SourceDir> const& folders, ManifestModel const& entry, OnProgress const& report)
{
    if (entry.id.empty())
        return fail("install: manifest entry missing id");
    // Both parts must be checked before modelPathOf builds a path of them, since a "/" or ".."
    // could lead out of the folder.
    TRY(checkNamePart("id", entry.id));
    TRY(checkNamePart("format", entry.format));
    // Asked before the download to save a useless one, and again by checkInstalled afterwards.
    TRY(checkNameIsFree(folders, entry.id));
    TRY(makeFolder(folderOf(folders, Source::Registry), Access::Ordinary));
    return http::downloadAndVerify(
        context, { modelPathOf(folders, entry), entry.model_url, entry.model_sha256, reportAs("model", report) });
}

Result<> installProjector(
    Context const& context, Path const& folder, ManifestModel const& entry, OnProgress const& report)
{
    if (entry.mmproj_url.empty() || entry.mmproj_sha256.empty())
        return fail("vision model {} missing mmproj_url / mmproj_sha256", entry.id);
    auto const name = entry.id + std::string(projectorSuffix);
    return http::downloadAndVerify(
        context, { folder / name, entry.mmproj_url, entry.mmproj_sha256, reportAs("mmproj", report) });
}

// Much can happen during a download. What no list would show is deleted.
Result<> checkInstalled(std::vector<SourceDir> const& folders, ManifestModel const& entry)
{
    auto const model = modelPathOf(folders, entry);
    std::error_code ignored;
    auto const checked = std::filesystem::exists(model, ignored)
        ? checkNameIsFree(folders, entry.id)
        : fail("the model was deleted during its installation");
    // If the model has been deleted, this still removes a projector that arrived later.
    if (!checked)
        (void)RemoveFiles(model);
    return checked;
}

} // namespace

Result<> Install(Context const& context, std::vector<SourceDir> const& folders, ManifestModel const& entry,
    OnProgress const& onProgress)
{
    OnProgress const report = onProgress ? onProgress : [](Progress const&) {};
    auto const reportError = [&](std::string file, Result<> result) {
        if (!result && !context.ended()) // an install that was cut off has not failed: it can be resumed
            report({ .file = std::move(file), .phase = "error", .error = result.error().text() });
        return result;
    };
    TRY(reportError("model", installModel(context, folders, entry, report)));
    // The result is kept instead of returned at once, so that checkInstalled runs in either case.
    // Without vision it counts as a success.
    auto const projector
        = entry.vision ? installProjector(context, folderOf(folders, Source::Registry), entry, report) : Result<>();
    TRY(reportError("model", checkInstalled(folders, entry))); // deleting the model also fails the projector
    TRY(reportError("mmproj", projector));
    report({ .file = "model", .phase = "done", .percent = 100 });
    return {};
}

} // namespace zelvik::llmserver
