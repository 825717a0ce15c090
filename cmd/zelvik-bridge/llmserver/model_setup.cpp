#include "llmserver/model_setup.h"

#include "base/log.h"
#include "base/text.h"
#include "llmserver/system_probes.h"

#include <algorithm>

namespace zelvik::llmserver {

namespace {

bool isForEmbeddings(ManifestModel const& entry)
{
    return std::ranges::any_of(
        entry.best_for, [](std::string const& tag) { return text::equalsIgnoringCase(tag, "embeddings"); });
}

} // namespace

Result<Manifest> ModelSetup::catalogue(Context const& context) const
{
    auto manifest = TRY(FetchManifest(context, config_.snapshot().local_model_manifest_url));
    std::ranges::move(std::exchange(manifest.speech_models, {}), std::back_inserter(manifest.models));
    return manifest;
}

Result<> ModelSetup::install(Context const& context, ManifestModel const& entry, OnProgress const& onProgress)
{
    TRY(Install(context, models_.installedSourceDirs(), entry, onProgress));
    if (!isForEmbeddings(entry))
        return {};
    if (auto const saved = config_.change([&](Config& config) { config.embedding_model = entry.id; }); !saved)
        log_("warning: could not persist embedding model {}: {}", entry.id, saved.error().text());
    onEmbeddingModelInstalled_();
    return {};
}

Result<> ModelSetup::remove(std::string_view id)
{
    auto const installed = TRY(models_.ListInstalled());
    auto const model = std::ranges::find(installed, id, &Installed::ID);
    if (model == installed.end())
        return RemoveUnfinishedDownload(folderOf(models_.installedSourceDirs(), Source::Registry), id);
    if (model->Source == Source::Bundled)
        return fail(errBundledModel);
    TRY(RemoveFiles(model->ModelPath));
    models_.stopWhenUnused([&](auto const& server) { return server.modelID == id; });
    if (config_.snapshot().embedding_model != id)
        return {};
    return save([](Config& config) { config.embedding_model.clear(); });
}

EngineState ModelSetup::engineState(Context const& context) const
{
    auto const llama = binaryResolver();
    auto const runtimes = probeGpuRuntimes(context);
    auto const configured = EngineFromString(config_.snapshot().local_model_engine);
    auto const effective = configured == Engine::Auto ? autoEngine(llama, runtimes, log_) : configured;

    EngineState state { .configured = std::string(toString(configured)),
        .probed = std::string(toString(ProbedEngine(runtimes))),
        .effective = std::string(toString(effective)),
        .total_memory_bytes = totalRAMBytes(),
        .free_disk_bytes = freeDiskBytesAt(models_.modelsDir()) };
    for (auto const engine : AvailableEngines(llama, runtimes))
        state.available.emplace_back(toString(engine));
    if (!llama.Path(effective))
        state.missing_programs.push_back(llama.program);
    if (auto const whisper = whisperResolver(); !whisper.Path(speechEngine))
        state.missing_programs.push_back(whisper.program);
    return state;
}

Result<> ModelSetup::setEngine(std::string_view name)
{
    auto const engine = EngineFromString(name);
    if (engine == Engine::Auto && !text::isOneOf(text::toLower(text::trim(name)), { "", "auto" }))
        return fail(Error(fmt::format("unrecognised engine: {}", name), errInvalidChoice));
    TRY(save([&](Config& config) { config.local_model_engine = toString(engine); }));
    if (auto const servers = models_.existingManager())
        servers->StopAll();
    return {};
}

Result<> ModelSetup::setEnabled(bool enabled)
{
    TRY(save([&](Config& config) { config.local_models_disabled = !enabled; }));
    if (!enabled)
        models_.stopWhenUnused([](auto const& server) { return server.mode == serverMode::Chat; });
    log_("local models enabled set to {}", enabled);
    return {};
}

Result<> ModelSetup::setPreferred(std::string_view id)
{
    if (!id.empty()) {
        auto const installed = models_.ListInstalled().value_or(std::vector<Installed>());
        auto const model = std::ranges::find(installed, id, &Installed::ID);
        if (model == installed.end())
            return fail(Error(fmt::format("model not installed: {}", id), errInvalidChoice));
        if (!model->canChat())
            return fail(Error(fmt::format("model {} is not a chat model", id), errInvalidChoice));
    }
    TRY(save([&](Config& config) { config.preferred_local_model = id; }));
    models_.prewarm();
    return {};
}

} // namespace zelvik::llmserver
