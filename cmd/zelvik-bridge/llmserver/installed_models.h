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

enum class Source {
    Bundled, // part of the installation; never removed
    Imported,
    Registry, // downloaded from the catalogue
};

std::string_view toString(ModelKind); // "llm", "speech"
std::string_view toString(Source);    // "bundled", "imported", "registry"

inline constexpr std::string_view modelSuffix = ".gguf";
inline constexpr std::string_view projectorSuffix = ".mmproj.gguf";

struct Installed {
    std::string ID; // the file name without its suffix
    ModelKind Kind = ModelKind::Llm;
    Path ModelPath;
    Path MmprojPath;            // the vision projector; empty when there is none
    std::int64_t SizeBytes = 0; // of both files
    Time InstalledAt {};        // the model file's modification time
    llmserver::Source Source = Source::Registry;
};

struct SourceDir {
    zelvik::Path Path; // may be empty or missing
    llmserver::Source Source;
};

// Sorted by id. A model in an earlier folder hides one with the same id in a later folder.
Result<std::vector<Installed>> ListInstalled(std::vector<SourceDir> const&);

// Embedding models are of the kind Llm too; only their name tells them apart from chat models.
bool isNamedForEmbeddings(Installed const&);

// Empty paths and missing files are skipped.
Result<> RemoveFiles(Path const& modelPath, Path const& mmprojPath);

std::uint64_t totalRAMBytes(); // 0 when it is unknown

// The context size in tokens to start a model's server with. An override of 0 or less means automatic.
int ChooseContextSize(std::int64_t modelBytes, std::int64_t override, std::uint64_t ramBytes = totalRAMBytes());

} // namespace zelvik::llmserver
