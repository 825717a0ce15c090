// Remembers which local models support tool calls.
#pragma once

#include <map>
#include <mutex>
#include <string>
#include <string_view>

namespace zelvik::llmserver {

// Thread-safe.
class ToolSupport {
public:
    // True for a model that has not been tried.
    bool modelSupportsTools(std::string_view model) const
    {
        std::lock_guard lock(mutex_);
        auto const known = byModel_.find(model);
        return known == byModel_.end() || known->second;
    }

    void setModelToolSupport(std::string model, bool supported)
    {
        std::lock_guard lock(mutex_);
        byModel_.insert_or_assign(std::move(model), supported);
    }

private:
    mutable std::mutex mutex_; // guards byModel_
    std::map<std::string, bool, std::less<>> byModel_;
};

} // namespace zelvik::llmserver
