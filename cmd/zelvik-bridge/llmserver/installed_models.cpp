/*
 * Finds, describes and removes model files in the given folders. ListInstalled scans the folders
 * in order: scanDir sorts the files of one folder into models and projectors by their suffix,
 * joins them by id, and reads the header of ".gguf" models for purpose and pooling. The other
 * functions answer questions about names, delete files, fingerprint a file, or choose a context
 * size. Nothing is cached, so each call sees the folders as they are at that moment.
 */
#include "llmserver/installed_models.h"

#include "base/crypto.h"
#include "base/text.h"
#include "llmserver/gguf_header.h"
#include "llmserver/system_probes.h"

#include <algorithm>
#include <array>
#include <fstream>
#include <map>
#include <span>

namespace zelvik::llmserver {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view speechSuffix = ".bin";
constexpr std::string_view partialSuffix = ".partial"; // of a download

struct fileEntry {
    Path path;
    ModelKind kind = ModelKind::Llm;
    std::int64_t size = 0;
    Time mtime {};
};

// Follows symbolic links. Nothing for a folder, and for a file whose size or time cannot be read.
std::optional<fileEntry> describeFile(fs::directory_entry const& entry)
{
    // Two error codes, as the second call would overwrite the first one's error. A dangling link
    // fails here and so is left out.
    std::error_code sizeError, timeError;
    auto const size = entry.file_size(sizeError);
    auto const modified = entry.last_write_time(timeError);
    if (sizeError || timeError)
        return std::nullopt;
    return fileEntry { .path = entry.path(),
        .size = static_cast<std::int64_t>(size),
        .mtime = fs::file_time_type::clock::to_sys(modified) };
}

// The files of one folder, by model id.
struct FolderContents {
    // One entry per id. When "both.bin" and "both.gguf" exist, the ".gguf" file wins in whatever
    // order the folder yields them: it replaces an entry, while emplace leaves an existing one
    // alone.
    std::map<std::string, fileEntry> models;
    std::map<std::string, fileEntry> projectors;

    void add(fileEntry file)
    {
        auto const name = file.path.filename().string();
        auto const without = [&](std::string_view suffix) { return name.substr(0, name.size() - suffix.size()); };
        // Must be tested first, because a projector's name also ends in ".gguf". Names with no
        // known suffix, such as "half.gguf.partial" or "upper.GGUF", are ignored.
        if (name.ends_with(projectorSuffix)) {
            projectors.emplace(without(projectorSuffix), std::move(file));
        } else if (name.ends_with(modelSuffix)) {
            models.insert_or_assign(without(modelSuffix), std::move(file)); // replaces a speech model
        } else if (name.ends_with(speechSuffix)) {
            file.kind = ModelKind::Speech;
            models.emplace(without(speechSuffix), std::move(file));
        }
    }
};

ModelPurpose purposeOf(std::string const& id, GgufHeader const& header)
{
    // Comes before the look at the name, so that a rating model with "embedding" in its name is
    // still Other. A header without a pooling type equals none of the constants.
    if (header.poolingType == poolingRank || header.architecture == "clip")
        return ModelPurpose::Other;
    bool const givesVectors
        = header.poolingType.value_or(poolingNone) != poolingNone || header.architecture.contains("bert");
    // The name matters only if the header points to neither vectors nor Other: a "llama" file
    // called "Embedding-old" counts as an embedding model.
    return givesVectors || text::toLower(id).contains("embedding") ? ModelPurpose::Embeddings : ModelPurpose::Chat;
}

std::string_view poolingOf(GgufHeader const& header)
{
    // Type 1 gives "mean" and type 2 "cls"; no type, 0 and all others give "last".
    if (header.poolingType == poolingMean)
        return "mean";
    return header.poolingType == poolingFirst ? "cls" : "last";
}

Result<std::vector<Installed>> scanDir(Path const& folder)
{
    if (folder.empty())
        return {};
    FolderContents contents;
    std::error_code error;
    // describeFile has error codes of its own, so one unreadable file is skipped, while an error
    // of the iteration itself ends the loop and is still in error afterwards.
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        if (auto file = describeFile(*entry))
            contents.add(*std::move(file));
    }
    // A folder that does not exist simply has no models.
    if (error && error != std::errc::no_such_file_or_directory)
        return fail("read {}: {}", folder.string(), error.message());

    std::vector<Installed> found;
    // A second pass, since a folder may yield a projector before its model. Projectors without a
    // model are dropped here.
    for (auto const& [id, file] : contents.models) {
        Installed model { .ID = id,
            .Kind = file.kind,
            .Purpose = ModelPurpose::Speech,
            .ModelPath = file.path,
            .SizeBytes = file.size,
            .InstalledAt = file.mtime };
        if (file.kind == ModelKind::Llm) {
            auto const header = readGgufHeader(file.path);
            model.Purpose = purposeOf(id, header);
            model.Pooling = poolingOf(header);
        }
        if (auto const projector = contents.projectors.find(id); projector != contents.projectors.end()) {
            model.MmprojPath = projector->second.path;
            model.SizeBytes += projector->second.size;
        }
        found.push_back(std::move(model));
    }
    return found;
}

} // namespace

std::string_view toString(ModelKind kind)
{
    return kind == ModelKind::Llm ? "llm" : "speech";
}

std::string_view toString(ModelPurpose purpose)
{
    // Indexed by the enum's value, so the order must be that of ModelPurpose.
    constexpr std::string_view names[] = { "chat", "embeddings", "speech", "other" };
    return names[std::to_underlying(purpose)];
}

std::string_view toString(Source source)
{
    // The order must be that of Source.
    constexpr std::string_view names[] = { "bundled", "imported", "registry" };
    return names[std::to_underlying(source)];
}

std::string sampledDigest(Path const& path)
{
    constexpr std::int64_t pieces = 16, pieceSize = 4096;
    // Opened at its end, so that tellg gives the size.
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    std::int64_t const size = file.tellg(); // -1 if there is no file
    crypto::Sha256 digest;
    // With the size included, files that differ only in length differ in digest, and a missing
    // file (-1) differs from an empty one (0).
    digest.add(std::to_string(size));
    std::string piece(pieceSize, '\0');
    for (std::int64_t i = 0; i < pieces; ++i) {
        // Reading a short file to its end sets the fail state, in which the next seek would do
        // nothing.
        file.clear();
        // Spreads the pieces evenly from the start to the very end. With 1 MiB they are 1044480 /
        // 15 = 69632 bytes apart, and the last one starts at 1044480. Up to 64 KiB the pieces
        // cover the whole file; below 4096 bytes each one starts at 0.
        file.seekg(std::max<std::int64_t>(0, size - pieceSize) * i / (pieces - 1));
        file.read(piece.data(), pieceSize);
        // Only the bytes really read count, or leftovers of the previous piece would enter the
        // digest.
        digest.add(std::string_view(piece).substr(0, static_cast<std::size_t>(file.gcount())));
    }
    return digest.hex().substr(0, 12);
}

Result<std::vector<Installed>> ListInstalled(std::vector<SourceDir> const& folders)
{
    std::vector<Installed> all;
    for (auto const& folder : folders) {
        // An error in one folder fails the whole listing.
        for (auto& model : TRY(scanDir(folder.Path))) {
            model.Source = folder.Source;
            // The first one found stays, which is what makes earlier folders hide later ones.
            if (std::ranges::find(all, model.ID, &Installed::ID) == all.end())
                all.push_back(std::move(model));
        }
    }
    std::ranges::sort(all, {}, &Installed::ID);
    return all;
}

bool isNameTaken(std::vector<SourceDir> const& folders, std::string const& id, Source except)
{
    auto const exists = [&](Path const& folder, std::string_view suffix) {
        std::error_code ignored;
        return fs::exists(folder / (id + std::string(suffix)), ignored);
    };
    return std::ranges::any_of(folders, [&](SourceDir const& folder) {
        if (folder.Path.empty() || folder.Source == except)
            return false;
        return std::ranges::any_of(std::array { modelSuffix, speechSuffix }, [&](std::string_view suffix) {
            // Unfinished files count only in the registry folder: "d.gguf.partial" there takes the
            // name "d".
            return exists(folder.Path, suffix)
                || (folder.Source == Source::Registry
                    && exists(folder.Path, std::string(suffix).append(partialSuffix)));
        });
    });
}

Path folderOf(std::vector<SourceDir> const& folders, Source source)
{
    auto const found = std::ranges::find(folders, source, &SourceDir::Source);
    return found == folders.end() ? Path() : found->Path;
}

static Result<> removeIfPresent(std::span<Path const> files)
{
    for (auto const& path : files) {
        std::error_code error;
        // For a missing file remove returns false without an error, so both must be looked at. The
        // first real error stops the loop and leaves the remaining files.
        if (!fs::remove(path, error) && error)
            return fail("remove {}: {}", path.string(), error.message());
    }
    return {};
}

Result<> RemoveFiles(Path const& modelPath)
{
    // The model comes first: an install looks for it once the projector is there.
    auto const projector = Path(modelPath).replace_extension(projectorSuffix);
    // replace_extension exchanges only the last suffix: "qwen3-0.6b.gguf" leads to
    // "qwen3-0.6b.mmproj.gguf".
    return removeIfPresent(std::array { modelPath, projector, Path(projector) += partialSuffix });
}

Result<> RemoveUnfinishedDownload(Path const& folder, std::string_view id)
{
    std::vector<Path> files;
    // The id does not tell the format, so each possible name is tried.
    for (auto const suffix : { modelSuffix, speechSuffix, projectorSuffix })
        files.push_back(folder / fmt::format("{}{}{}", id, suffix, partialSuffix));
    return removeIfPresent(files);
}

std::uint64_t totalRAMBytes()
{
    return systemTotalMemoryBytes().value_or(0);
}

int ChooseContextSize(std::int64_t modelBytes, std::int64_t override, std::uint64_t ramBytes)
{
    constexpr std::int64_t GiB = 1 << 30;
    // An override wins over the memory rules but is kept in range: 1024 becomes 2048, and 65536
    // becomes 32768.
    if (override > 0)
        return static_cast<int>(std::clamp<std::int64_t>(override, 2048, 32768));
    // Both limits must hold, or the next step is tried: 6.5 GiB with 32 GiB of memory gives 16384,
    // and 9.1 GiB gives 8192 even with 64 GiB. Unknown memory is 0 and also ends at 8192.
    if (ramBytes >= 32 * GiB && modelBytes <= 6 * GiB)
        return 32768;
    if (ramBytes >= 16 * GiB && modelBytes <= 9 * GiB)
        return 16384;
    return 8192;
}

} // namespace zelvik::llmserver
