// The legacy local chat, and the wiki grounding that other chats use too.
#pragma once

#include "chat/chat_routes.h"
#include "wiki/wiki.h"

namespace zelvik::chat {

// Writes lines that begin with "[local-llm] " in place of the console's prefix and time.
class LocalLLMLog final : public Log {
public:
    explicit LocalLLMLog(Log& console)
        : console_(console)
    {
    }

    void write(std::string_view message) override { console_.writeRaw(fmt::format("[local-llm] {}\n", message)); }

private:
    Log& console_;
};

class Chat {
public:
    Chat(ConfigStore const& config, DB& cache, wiki::Wiki& wiki, mcp::ToolCatalogue const& tools,
        llmserver::LocalModels& models, generation::Generation& generations, Tasks& tasks, Log& log)
        : localLog_(log)
        , grounding_(config, cache, wiki.queries, wiki.search, localLog_)
        , chat_(config, models, grounding_, tools, localLog_)
        , durable_(chat_, generations, tasks, log)
        , routes_(chat_, durable_, generations.registry, tasks)
    {
    }

    void registerRoutes(api::RouteTable& routes) { routes_.registerRoutes(routes); }

    Grounding const& grounding() const { return grounding_; }

private:
    LocalLLMLog localLog_;
    Grounding grounding_;
    LocalChat chat_;
    DurableChat durable_;
    ChatRoutes routes_;
};

} // namespace zelvik::chat
