/*
 * Copies a model file, and optionally its projector, into the imported folder under an id made
 * from the file name. ImportModel only adds a prefix to the errors of copyModel, which checks the
 * sources, makes the folder, takes a lock keyed by that folder, chooses the id and then copies.
 * The id depends on which files exist, so choosing it and copying must stay under one lock. A copy
 * is written to a ".partial" file and takes its final name on commit.
 */
#include "llmserver/import.h"

#include "base/crypto.h"
#include "base/keyed_lock.h"
#include "base/text.h"
#include "platform/large_file.h"

namespace zelvik::llmserver {

namespace {

namespace fs = std::filesystem;

Path fileOf(Path const& folder, std::string const& id, std::string_view suffix)
{
    return folder / (id + std::string(suffix));
}

// A missing file is an error here as well. uniqueID relies on that to find out whether an id is
// still free.
Result<fs::file_status> statusOf(Path const& path)
{
    std::error_code error;
    auto const status = fs::status(path, error);
    if (error)
        return fail("{}: {}", path.string(), error.message());
    return status;
}

Result<> checkSources(Path const& modelPath, Path const& mmprojPath)
{
    if (modelPath.empty())
        return fail("empty model path");
    if (!text::toLower(modelPath.string()).ends_with(modelSuffix))
        return fail("model file must end in .gguf, got {}", modelPath.filename().string());
    // The suffix alone does not prove a file: a folder may be called "x.gguf" too.
    if (fs::is_directory(TRY(within("stat model", statusOf(modelPath)))))
        return fail("{} is a directory", modelPath.string());
    if (!mmprojPath.empty())
        TRY(within("stat mmproj", statusOf(mmprojPath)));
    return {};
}

// There is one alternative per source path, so importing the same file a third time replaces the second copy.
std::string uniqueID(std::vector<SourceDir> const& folders, std::string const& id, Path const& source)
{
    // isNameTaken is told to skip the imported folder, so that folder is looked at separately.
    if (!statusOf(fileOf(folderOf(folders, Source::Imported), id, modelSuffix))
        && !isNameTaken(folders, id, Source::Imported))
        return id;
    return id + "-" + crypto::sha256Hex(source.string()).substr(0, 6);
}

Result<> copyFile(Context const& context, Path const& source, Path const& destination)
{
    auto const partial = Path(destination) += ".partial";
    auto file = TRY(LargeFileWriter::open(partial, LargeFileWriter::Mode::Truncate));
    // The commit happens only after all pieces were written. If either step fails, the partial
    // file is removed and the destination is not created.
    auto copied = readInPieces(context, source, [&](std::string_view piece) { return file.write(piece); });
    if (copied)
        copied = file.commit(destination);
    if (!copied)
        (void)removeAll(partial);
    return copied;
}

Result<std::string> copyModel(
    Context const& context, std::vector<SourceDir> const& folders, Path const& modelPath, Path const& mmprojPath)
{
    auto const folder = folderOf(folders, Source::Imported);
    TRY(checkSources(modelPath, mmprojPath));
    TRY(makeFolder(folder, Access::Ordinary));

    // Held until the files exist, so that no other import chooses the same id.
    static auto& imports = *new KeyedLock; // never destroyed: imports may still run while the process exits
    auto const guard = TRY(imports.acquire(context, folder.string()));
    auto id = uniqueID(folders, importIDFromPath(modelPath), modelPath);
    auto const modelCopy = fileOf(folder, id, modelSuffix);
    TRY(within("copy model", copyFile(context, modelPath, modelCopy)));
    if (mmprojPath.empty())
        return id;
    // The model already has its final name at this point, so it must be removed when the projector
    // fails.
    if (auto const copied = copyFile(context, mmprojPath, fileOf(folder, id, projectorSuffix)); !copied) {
        (void)removeAll(modelCopy);
        return fail(copied.error().within("copy mmproj"));
    }
    return id;
}

} // namespace

Result<std::string> ImportModel(
    Context const& context, std::vector<SourceDir> const& folders, Path const& modelPath, Path const& mmprojPath)
{
    return within("import", copyModel(context, folders, modelPath, mmprojPath));
}

std::string importIDFromPath(Path const& path)
{
    auto name = text::toLower(path.filename().string());
    // Only the last suffix goes: "x.mmproj.gguf" becomes "x-mmproj", whose copy "x-mmproj.gguf" is
    // listed as a model and not as a projector.
    if (name.ends_with(modelSuffix))
        name.resize(name.size() - modelSuffix.size());
    std::string id;
    // A run of other bytes gives a single dash, and none at the start. In "größe" both letters
    // between "gr" and "e" are several bytes long, yet the result is "gr-e".
    for (char const& c : name) {
        if (text::isAlphanumericOr({ &c, 1 }, "_"))
            id += c;
        else if (!id.empty() && !id.ends_with('-'))
            id += '-';
    }
    return id.empty() ? "imported" : std::string(text::trimRight(id, "-"));
}

} // namespace zelvik::llmserver
