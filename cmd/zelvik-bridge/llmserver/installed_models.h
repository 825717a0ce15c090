// The installed models are the model files in a few folders. There is no database: every listing reads the folders.
#pragma once

#include "base/clock.h"
#include "platform/files.h"

#include <cstdint>
#include <string>
#include <vector>

namespace zelvik::llmserver {

enum class ModelKind {
    Llm,    // a ".gguf" file: chat or embeddings
    Speech, // a ".bin" file
};

// Decided by the file's header where it says so, else by the name.
enum class ModelPurpose {
    Chat,
    Embeddings,
    Speech,
    Other, // of no use by itself: it rates texts, or reads pictures for another model
};

enum class Source {
    Bundled, // part of the installation; never removed
    Imported,
    Registry, // downloaded from the catalogue
};

std::string_view toString(ModelKind);    // "llm", "speech"
std::string_view toString(ModelPurpose); // "chat", "embeddings", "speech", "other"
std::string_view toString(Source);       // "bundled", "imported", "registry"

inline constexpr std::string_view modelSuffix = ".gguf";
inline constexpr std::string_view projectorSuffix = ".mmproj.gguf";

// Tells model files apart, also copies of the same name, without reading gigabytes: from the size and 16 short pieces.
std::string sampledDigest(Path const&);

struct Installed {
    std::string ID; // the file name without its suffix
    ModelKind Kind = ModelKind::Llm;
    ModelPurpose Purpose = ModelPurpose::Chat;
    Path ModelPath;
    Path MmprojPath;            // the vision projector; empty when there is none
    std::int64_t SizeBytes = 0; // of both files
    Time InstalledAt {};        // the model file's modification time
    llmserver::Source Source = Source::Registry;
    std::string_view Pooling = "last"; // how it makes one vector of a text, as llama-server's option names it

    // Identifies the file and the pooling: vectors can be compared only if both are the same.
    std::string vectorsID() const { return fmt::format("{} {}", vectorsIDWithoutFile(), sampledDigest(ModelPath)); }
    // The name under which earlier versions have stored vectors.
    std::string vectorsIDWithoutFile() const { return Pooling == "last" ? ID : fmt::format("{} ({})", ID, Pooling); }

    // Embedding models can, though not well.
    bool canChat() const { return Purpose == ModelPurpose::Chat || Purpose == ModelPurpose::Embeddings; }
};

struct SourceDir {
    zelvik::Path Path; // may be empty or missing
    llmserver::Source Source;
};

// Sorted by id. A model in an earlier folder hides one with the same id in a later folder.
Result<std::vector<Installed>> ListInstalled(std::vector<SourceDir> const&);

// Whether a folder other than `except` has a model with this id, which would hide that of `except` or be hidden by it.
// A download that has not finished counts too.
bool isNameTaken(std::vector<SourceDir> const&, std::string const& id, Source except);

// The first folder of this source.
Path folderOf(std::vector<SourceDir> const&, Source);

// Also removes the projector, even if its download has not finished. Missing files are skipped.
Result<> RemoveFiles(Path const& modelPath);

// What a model's download has left in the folder because it was stopped or has failed.
Result<> RemoveUnfinishedDownload(Path const& folder, std::string_view id);

std::uint64_t totalRAMBytes(); // 0 when it is unknown

// The context size in tokens to start a model's server with. An override of 0 or less means automatic.
int ChooseContextSize(std::int64_t modelBytes, std::int64_t override, std::uint64_t ramBytes = totalRAMBytes());

} // namespace zelvik::llmserver
