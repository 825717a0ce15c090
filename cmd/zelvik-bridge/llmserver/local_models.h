// The local models as other features use them: what is installed, the engine, and the one llama-server manager.
//
//     auto const model = TRY(models.findInstalledModel(id));
//     auto const endpoint = TRY(models.ensureRunning(context, model, serverMode::Chat));
#pragma once

#include "base/lazy.h"
#include "core/config_file.h"
#include "llmserver/chat_client.h"
#include "llmserver/manager.h"
#include "llmserver/tool_support.h"

#include <map>
#include <mutex>

namespace zelvik::llmserver {

// Thread-safe. Constructing it reads no folder and starts no thread. The settings are read at every call.
class LocalModels {
public:
    LocalModels(ConfigStore const&, Tasks&, Log&, Clock& = systemClock());

    // ---- Installed models

    Path modelsDir() const; // downloads go here

    std::vector<SourceDir> installedSourceDirs() const; // in order of precedence

    Result<std::vector<Installed>> ListInstalled() const; // sorted by id

    // A chat model, or the embedding model that the settings prefer.
    bool isForChat(Installed const&) const;

    // Fails for a model that writes no text, but not for an embedding model.
    Result<Installed> findInstalledModel(std::string_view id) const;

    // The models for chat. The one that the settings prefer comes first, and one that is selected for embeddings last.
    Result<std::vector<Installed>> chatModels() const;

    // The first of them.
    std::optional<Installed> preferredInstalledModel() const;

    // The id of the model that the settings prefer, even if it is not installed, else of the first chat model.
    Result<std::string> pickLocalModel() const;

    // Whether pickLocalModel() names a model. Failures are logged and count as no model.
    bool localModelAvailable() const;

    // ---- Servers

    // Whether llama-server is installed, for any engine. Only looks for the file.
    bool isServerInstalled() const;

    // Created on first use. Null after Shutdown().
    std::shared_ptr<Manager> manager() { return manager_.get(); }
    // For callers that only inspect or stop servers: null also when no manager has been needed yet.
    std::shared_ptr<Manager> existingManager() const { return manager_.peek(); }

    // The model's server, which is started if necessary; only then is the hardware probed. Fails with errShuttingDown
    // after Shutdown().
    Result<Endpoint> ensureRunning(Context const&, Installed const&, serverMode);

    // The model's server if it is ready. Otherwise it is started in the background, for a later call.
    std::optional<Endpoint> readyServer(Installed const&, serverMode);

    // The task that starts the model's server. There is never more than one.
    Task startInBackground(Installed const&, serverMode);

    // One answer of an installed chat model, whose server is started if necessary.
    Result<std::string> localCompleteModel(Context const&, std::string_view modelID, CompletionPrompt const&);

    // Starts the preferred model's server in the background, unless local models are disabled.
    void prewarm();

    // Stops the servers that match: at once if they were only started in advance, otherwise after their answer.
    void stopWhenUnused(ServerPool::Matches const&);

    // Stops every server and refuses later starts.
    void Shutdown();

    ToolSupport toolSupport;

private:
    Engine resolvedEngine(Context const&) const;
    void cancelBackgroundStarts(ServerPool::Matches const&);

    ConfigStore const& config_;
    Tasks& tasks_;
    Log& log_;
    Lazy<Manager> manager_;

    // The servers that start in the background. Shared with the tasks, which may outlive this object for a moment.
    struct Starts {
        std::mutex mutex; // guards tasks
        std::map<ServerPool::Key, Task> tasks;
    };
    std::shared_ptr<Starts> const starts_ = std::make_shared<Starts>();
};

} // namespace zelvik::llmserver
