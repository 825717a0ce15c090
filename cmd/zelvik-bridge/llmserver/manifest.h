// The catalogue of models that can be downloaded.
#pragma once

#include "base/context.h"
#include "base/json.h"

namespace zelvik::llmserver {

struct ManifestModel {
    // Installing refuses ids such as "x/../../y", "c:y" or ".." because the id becomes part of a
    // path in the models folder; the format is held to the same rule.
    std::string id; // the installed files are named after it
    std::string name;
    std::string description;
    std::string vendor;
    std::string family;
    std::string parameters;
    std::string quantization;
    std::string format; // the file name extension; empty means "gguf"
    bool recommended = false;
    std::int64_t size_bytes = 0;
    std::int64_t min_ram_bytes = 0;
    std::int64_t context_window = 0;
    bool vision = false; // needs the projector file
    // An "embeddings" entry, in any letter case, makes a successful installation select this model
    // for embeddings.
    std::vector<std::string> best_for;
    std::string license;
    std::string license_url;
    std::string model_url;
    // Hex SHA-256 of the file behind model_url; a download with another digest ends the
    // installation with an error.
    std::string model_sha256;
    // With vision set, both this and mmproj_sha256 are required. Their absence is only noticed
    // once the model file itself has been downloaded.
    std::string mmproj_url;
    std::string mmproj_sha256;

    // These keys are the format of the published catalogue and also of the registry route's reply,
    // so a member can be renamed freely but a key cannot.
    static constexpr auto fields = json::fields(json::field("id", &ManifestModel::id),
        json::field("name", &ManifestModel::name), json::field("description", &ManifestModel::description),
        json::field("vendor", &ManifestModel::vendor), json::field("family", &ManifestModel::family),
        json::field("parameters", &ManifestModel::parameters),
        json::field("quantization", &ManifestModel::quantization), json::optional("format", &ManifestModel::format),
        json::optional("recommended", &ManifestModel::recommended),
        json::field("size_bytes", &ManifestModel::size_bytes),
        json::field("min_ram_bytes", &ManifestModel::min_ram_bytes),
        json::field("context_window", &ManifestModel::context_window), json::field("vision", &ManifestModel::vision),
        json::field("best_for", &ManifestModel::best_for), json::field("license", &ManifestModel::license),
        json::optional("license_url", &ManifestModel::license_url), json::field("model_url", &ManifestModel::model_url),
        json::field("model_sha256", &ManifestModel::model_sha256),
        json::optional("mmproj_url", &ManifestModel::mmproj_url),
        json::optional("mmproj_sha256", &ManifestModel::mmproj_sha256));
};

struct Manifest {
    std::int64_t version = 0;
    std::vector<ManifestModel> models;
    // Kept apart only in the document: ModelSetup::catalogue() hands them on appended to models,
    // so a lookup by id needs to search just that one list.
    std::vector<ManifestModel> speech_models;

    static constexpr auto fields = json::fields(json::field("version", &Manifest::version),
        json::field("models", &Manifest::models), json::optional("speech_models", &Manifest::speech_models));
};

// An empty URL means the service's catalogue, or starterManifest() in a build that names no service.
Result<Manifest> FetchManifest(Context const&, std::string const& url);

// Its URLs must name a fixed revision and its digests must be complete, or the StarterManifest
// test fails.
Manifest starterManifest();

} // namespace zelvik::llmserver
