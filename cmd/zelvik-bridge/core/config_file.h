// config.json: the bridge's configuration file, which the desktop shell also reads.
#pragma once

#include "core/saved_record.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace zelvik {

struct RemoteLocalAdapter {
    std::string id;
    std::string label;
    std::string kind;
    std::string base_url;
    std::string model;

    static constexpr auto fields = json::fields(json::field("id", &RemoteLocalAdapter::id),
        json::field("label", &RemoteLocalAdapter::label), json::field("kind", &RemoteLocalAdapter::kind),
        json::field("base_url", &RemoteLocalAdapter::base_url), json::field("model", &RemoteLocalAdapter::model));
};

// Members are named after their JSON keys.
struct Config {
    std::string api_base;
    std::string access_token;
    std::uint64_t tenant_id = 0;
    std::uint64_t user_id = 0;
    std::string embedding_model;
    std::string local_models_dir;
    std::string local_model_manifest_url;
    std::string video_tools_dir;
    std::string video_tool_manifest_url;
    std::string local_model_engine;
    std::string preferred_local_model;
    bool local_models_disabled = false;
    bool local_loop_enabled = false;
    std::int64_t bridge_port = 0;
    std::string shutdown_token;
    std::string local_data_dir;
    bool write_enabled = false;
    bool disable_grounding = false;
    std::int64_t max_tool_turns = 0;
    std::int64_t local_model_ctx_size = 0;
    bool allow_web_access = false;
    bool remote_access_enabled = false;
    std::uint64_t remote_last_command_sequence = 0;
    std::vector<RemoteLocalAdapter> remote_local_adapters;
    std::int64_t remote_max_concurrent_runs = 0;
    std::int64_t remote_run_max_minutes = 0;
    std::string sandbox_image;
    std::int64_t sandbox_max_concurrent = 0;
    std::int64_t sandbox_idle_timeout_secs = 0;
    std::int64_t sandbox_max_iterations = 0;
    bool windowless_planner = false;

    static constexpr auto fields = json::fields(json::field("api_base", &Config::api_base),
        json::optional("access_token", &Config::access_token), json::optional("tenant_id", &Config::tenant_id),
        json::optional("user_id", &Config::user_id), json::optional("embedding_model", &Config::embedding_model),
        json::optional("local_models_dir", &Config::local_models_dir),
        json::optional("local_model_manifest_url", &Config::local_model_manifest_url),
        json::optional("video_tools_dir", &Config::video_tools_dir),
        json::optional("video_tool_manifest_url", &Config::video_tool_manifest_url),
        json::optional("local_model_engine", &Config::local_model_engine),
        json::optional("preferred_local_model", &Config::preferred_local_model),
        json::optional("local_models_disabled", &Config::local_models_disabled),
        json::optional("local_loop_enabled", &Config::local_loop_enabled),
        json::optional("bridge_port", &Config::bridge_port), json::optional("shutdown_token", &Config::shutdown_token),
        json::optional("local_data_dir", &Config::local_data_dir),
        json::optional("write_enabled", &Config::write_enabled),
        json::optional("disable_grounding", &Config::disable_grounding),
        json::optional("max_tool_turns", &Config::max_tool_turns),
        json::optional("local_model_ctx_size", &Config::local_model_ctx_size),
        json::optional("allow_web_access", &Config::allow_web_access),
        json::optional("remote_access_enabled", &Config::remote_access_enabled),
        json::optional("remote_last_command_sequence", &Config::remote_last_command_sequence),
        json::optional("remote_local_adapters", &Config::remote_local_adapters),
        json::optional("remote_max_concurrent_runs", &Config::remote_max_concurrent_runs),
        json::optional("remote_run_max_minutes", &Config::remote_run_max_minutes),
        json::optional("sandbox_image", &Config::sandbox_image),
        json::optional("sandbox_max_concurrent", &Config::sandbox_max_concurrent),
        json::optional("sandbox_idle_timeout_secs", &Config::sandbox_idle_timeout_secs),
        json::optional("sandbox_max_iterations", &Config::sandbox_max_iterations),
        json::optional("windowless_planner", &Config::windowless_planner));
};

// The configuration of this process. Use one snapshot for a whole operation, so that a concurrent sign-in never mixes
// two accounts.
class ConfigStore : public SavedRecord<Config> {
public:
    using SavedRecord::SavedRecord;

    // From now on, each snapshot has what the file says at that moment. For a process that runs for days beside the one
    // that stores the sign-in, and changes no settings itself.
    void followFile() { followsFile_ = true; }

    Config snapshot() const;

    // write_enabled is taken from the file first: the write tools ask the user to set it there, and Zelvik may be
    // running meanwhile.
    Result<> change(std::function<void(Config&)> const&);

    // The cache file's path. Creates the local data folder if it is missing; a failure is reported when the file is
    // opened.
    Path DBPath() const;

private:
    void readAgain() const;

    std::mutex changing_; // held by change(); taken before the record's own locks
    std::atomic<bool> followsFile_ = false;
    mutable std::mutex reading_;   // guards lastText_; taken before the record's own lock
    mutable std::string lastText_; // that was read from the file
};

// Reads the given file, or the default one, and creates it if it is missing. An invalid file is an error and is never
// replaced.
Result<std::unique_ptr<ConfigStore>> LoadConfig(Path const& overridePath);

Result<Path> DefaultConfigPath();
Result<Path> DefaultDataDir();

Result<std::string> newShutdownToken(); // 32 random bytes as 64 lowercase hexadecimal characters

} // namespace zelvik
