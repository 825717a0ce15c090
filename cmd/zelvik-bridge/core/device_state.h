// device.json: this desktop's install id and its per-device settings.
#pragma once

#include "core/saved_record.h"

#include <memory>
#include <string>

namespace zelvik {

// Where the user's development tools live.
struct DevEnvironment {
    std::string Target; // "wsl", "host", or empty; if empty, so are the other members
    std::string Distro;
    std::string ProjectRoot;
    std::string ClaudePath;
    std::string CodexPath;
    std::string CursorPath;
    std::string OpenCodePath;

    bool operator==(DevEnvironment const&) const = default;

    static constexpr auto fields = json::fields(json::optional("target", &DevEnvironment::Target),
        json::optional("distro", &DevEnvironment::Distro), json::optional("project_root", &DevEnvironment::ProjectRoot),
        json::optional("claude_path", &DevEnvironment::ClaudePath),
        json::optional("codex_path", &DevEnvironment::CodexPath),
        json::optional("cursor_path", &DevEnvironment::CursorPath),
        json::optional("opencode_path", &DevEnvironment::OpenCodePath));
};

struct DeviceRecord {
    std::string InstallID;
    std::string PreferredBackendProvider;
    std::string PreferredBackendModel; // empty without a provider
    DevEnvironment DevEnv;

    static constexpr auto fields = json::fields(json::field("install_id", &DeviceRecord::InstallID),
        json::optional("preferred_backend_provider", &DeviceRecord::PreferredBackendProvider),
        json::optional("preferred_backend_model", &DeviceRecord::PreferredBackendModel),
        json::field("dev_environment", &DeviceRecord::DevEnv));
};

class DeviceState {
public:
    DeviceState(Path path, DeviceRecord record);

    // Unique to this desktop; never changes.
    std::string const& InstallID() const { return installId_; }
    DeviceRecord snapshot() const { return record_.snapshot(); }
    Path const& path() const { return record_.path(); }

    // Both save immediately. After a failed save the new values stay in memory.
    Result<> SetPreferredBackend(std::string provider, std::string model);
    Result<> SetDevEnvironment(DevEnvironment environment);

private:
    std::string const installId_;
    SavedRecord<DeviceRecord> record_;
};

Result<std::unique_ptr<DeviceState>> LoadDeviceState(Path const& localDataFolder);

} // namespace zelvik
