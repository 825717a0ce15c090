#include "llmserver/local_models.h"

#include "base/log.h"
#include "base/text.h"
#include "platform/system.h"

#include <algorithm>
#include <array>

namespace zelvik::llmserver {

namespace {

constexpr auto keepWarmWindow = std::chrono::minutes(3);

Path bundledModelsDir()
{
    return text::trim(environment("ZELVIK_BUNDLED_MODELS_DIR"));
}

} // namespace

LocalModels::LocalModels(ConfigStore const& config, Tasks& tasks, Log& log, Clock& clock)
    : config_(config)
    , tasks_(tasks)
    , log_(log)
    , manager_([this, &clock] {
        return std::make_shared<Manager>(
            binaryResolver(), config_.snapshot().local_model_ctx_size, tasks_, log_, clock);
    })
{
}

Path LocalModels::modelsDir() const
{
    auto const config = config_.snapshot();
    return config.local_models_dir.empty() ? Path(config.local_data_dir) / "models" : Path(config.local_models_dir);
}

std::vector<SourceDir> LocalModels::installedSourceDirs() const
{
    return { { bundledModelsDir(), Source::Bundled }, { modelsDir() / "imported", Source::Imported },
        { modelsDir(), Source::Registry } };
}

Result<std::vector<Installed>> LocalModels::ListInstalled() const
{
    return llmserver::ListInstalled(installedSourceDirs());
}

Result<Installed> LocalModels::findInstalledModel(std::string_view id) const
{
    if (id.empty())
        return fail("empty model id");
    auto const installed = TRY(within("list installed", ListInstalled()));
    auto const model = std::ranges::find(installed, id, &Installed::ID);
    if (model == installed.end())
        return fail("model {} not installed; visit Setup → Local Models", text::quote(id));
    if (!model->canChat())
        return fail("model {} is not a chat model", text::quote(id));
    return *model;
}

bool LocalModels::isForChat(Installed const& model) const
{
    return model.Purpose == ModelPurpose::Chat
        || (model.canChat() && model.ID == text::trim(config_.snapshot().preferred_local_model));
}

Result<std::vector<Installed>> LocalModels::chatModels() const
{
    auto const config = config_.snapshot();
    auto const preferred = text::trim(config.preferred_local_model);
    auto const embeddingModel = text::trim(config.embedding_model);
    auto models = TRY(ListInstalled());
    std::erase_if(models, [&](Installed const& model) { return !isForChat(model); });
    std::ranges::stable_sort(models, {},
        [&](Installed const& model) { return std::pair(model.ID != preferred, model.ID == embeddingModel); });
    return models;
}

std::optional<Installed> LocalModels::preferredInstalledModel() const
{
    auto models = chatModels().value_or(std::vector<Installed>());
    return models.empty() ? std::nullopt : std::optional(std::move(models.front()));
}

Result<std::string> LocalModels::pickLocalModel() const
{
    auto const config = config_.snapshot();
    if (auto const preferred = text::trim(config.preferred_local_model); !preferred.empty())
        return std::string(preferred);
    auto const models = TRY(within("list installed models", chatModels()));
    if (models.empty())
        return fail("no local model installed; visit Setup -> Local Models");
    return models.front().ID;
}

bool LocalModels::localModelAvailable() const
{
    auto const config = config_.snapshot();
    if (!text::isBlank(config.preferred_local_model))
        return true;
    auto const models = chatModels();
    if (!models)
        log_("[code-agent] list installed models failed, treating as no local model: {}", models.error().text());
    return models && !models->empty();
}

bool LocalModels::isServerInstalled() const
{
    auto const llama = binaryResolver();
    return std::ranges::any_of(std::array { Engine::Cpu, Engine::Cuda, Engine::Metal, Engine::Vulkan },
        [&](Engine engine) { return llama.Path(engine).has_value(); });
}

Engine LocalModels::resolvedEngine(Context const& context) const
{
    return llmserver::resolvedEngine(context, config_.snapshot().local_model_engine, log_);
}

Result<Endpoint> LocalModels::ensureRunning(Context const& context, Installed const& model, serverMode mode)
{
    auto const servers = manager();
    if (!servers)
        return fail(errShuttingDown);
    // A change of the engine stops the servers, so for a running one the hardware needn't be probed again.
    if (auto running = servers->running(model, mode))
        return *std::move(running);
    // Chat servers start one at a time. Whoever asks one model doesn't wait until another, loaded only in advance, is
    // ready.
    if (mode == serverMode::Chat) {
        cancelBackgroundStarts(
            [&](auto const& start) { return start.mode == serverMode::Chat && start.modelID != model.ID; });
    }
    return servers->ensureRunning(context, model, resolvedEngine(context), mode);
}

std::optional<Endpoint> LocalModels::readyServer(Installed const& model, serverMode mode)
{
    auto const servers = manager();
    auto endpoint = servers ? servers->running(model, mode) : std::nullopt;
    if (!endpoint)
        startInBackground(model, mode);
    return endpoint;
}

Task LocalModels::startInBackground(Installed const& model, serverMode mode)
{
    ServerPool::Key const key { model.ID, mode };
    std::lock_guard lock(starts_->mutex);
    auto& task = starts_->tasks[key];
    if (!task) {
        task = tasks_.start("pre-warm", [this, starts = starts_, model, mode, key](Context const& context) {
            auto const started = ensureRunning(context, model, mode);
            if (!started && !context.ended() && !started.error().is(errShuttingDown))
                log_("[local-llm] pre-warm of {} failed: {}", model.ID, started.error().text());
            std::lock_guard ended(starts->mutex);
            starts->tasks.erase(key);
        });
    }
    return task;
}

void LocalModels::cancelBackgroundStarts(ServerPool::Matches const& matches)
{
    std::vector<Task> cancelled;
    {
        std::lock_guard lock(starts_->mutex);
        for (auto const& [key, task] : starts_->tasks) {
            if (matches(key))
                cancelled.push_back(task);
        }
    }
    for (auto const& task : cancelled)
        task.cancel();
}

void LocalModels::stopWhenUnused(ServerPool::Matches const& matches)
{
    cancelBackgroundStarts(matches);
    if (auto const servers = existingManager())
        servers->stopWhenUnused(matches);
}

Result<std::string> LocalModels::localCompleteModel(
    Context const& context, std::string_view modelID, CompletionPrompt const& prompt)
{
    auto const model = TRY(findInstalledModel(modelID));
    if (config_.snapshot().local_models_disabled)
        return fail("local models are disabled on this device");
    auto const endpoint = TRY(within("start local model", ensureRunning(context, model, serverMode::Chat)));
    return completeLocalOpenAIChat(context, endpoint.BaseURL, model.ID, prompt);
}

void LocalModels::prewarm()
{
    if (config_.snapshot().local_models_disabled)
        return;
    auto const model = preferredInstalledModel();
    auto const servers = model ? manager() : nullptr;
    if (!servers)
        return;
    servers->KeepWarm(keepWarmWindow);
    startInBackground(*model, serverMode::Chat);
}

void LocalModels::Shutdown()
{
    if (auto const servers = manager_.close())
        servers->Shutdown();
}

} // namespace zelvik::llmserver
