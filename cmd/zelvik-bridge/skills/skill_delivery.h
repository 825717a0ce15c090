// Delivers the organisation's skills over MCP: as always-on instructions, through load_skill, and as prompts.
#pragma once

#include "base/tasks.h"
#include "mcp/prompt_source.h"
#include "mcp/tool.h"
#include "skills/skill_sync.h"

namespace zelvik::skills {

class SkillDelivery final : public mcp::ToolGroup, public mcp::PromptSource {
public:
    // Delivery reports that outlive their request run in `tasks`.
    SkillDelivery(ConfigStore const& config, skillCache const& cache, SkillSync& sync, Tasks& tasks)
        : config_(config)
        , cache_(cache)
        , sync_(sync)
        , tasks_(tasks)
    {
    }

    // Lists load_skill if there is any on-demand skill, or if the instructions are too long for some assistants.
    std::vector<mcp::toolDefinition> definitions(Context const&) override;
    std::optional<Result<mcp::mcpResult>> call(
        Context const&, std::string const& name, json::Object const& arguments) override;

    std::string alwaysOnInstructions(Context const&) override;
    std::vector<mcp::Prompt> prompts() override;
    std::optional<mcp::Prompt> prompt(Context const&, std::string_view name) override;

private:
    skillCache const& cache() const
    {
        sync_.followSignIn();
        return cache_;
    }
    mcp::mcpResult handleLoadSkill(json::Object const& arguments);
    Skill deliver(std::string_view key);
    void report(std::vector<Skill>, std::string_view action);

    ConfigStore const& config_;
    skillCache const& cache_;
    SkillSync& sync_;
    Tasks& tasks_;
};

} // namespace zelvik::skills
