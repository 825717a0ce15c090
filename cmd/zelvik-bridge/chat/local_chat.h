// One chat turn on a local model: starts its server, grounds the question and runs the tool loop. A model that refuses
// tools is asked again without them, and gets none from then on.
#pragma once

#include "chat/grounding.h"
#include "chat/tool_loop.h"
#include "llmserver/local_models.h"

namespace zelvik::chat {

struct ChatRequest {
    std::string model;
    bool stream = false;
    std::string conversation_id;
    bool disable_grounding = false;
    json::Raw messages;

    static constexpr auto fields = json::fields(json::field("model", &ChatRequest::model),
        json::field("stream", &ChatRequest::stream), json::field("conversation_id", &ChatRequest::conversation_id),
        json::field("disable_grounding", &ChatRequest::disable_grounding),
        json::field("messages", &ChatRequest::messages));
};

inline constexpr ErrorKind errInvalidRequest { "invalid chat request" };
inline constexpr ErrorKind errModelsDisabled { "local models are disabled on this device" };
inline constexpr ErrorKind errUnknownModel { "no such chat model" };
inline constexpr ErrorKind errManagerUnavailable { "local model manager unavailable" };

struct ChatTurn {
    llmserver::Endpoint endpoint; // keeps the server from being stopped as idle
    LoopInput input;
    std::vector<groundSource> sources;

    // To assemble the messages again if the model refuses tools.
    Messages origMessages;
    bool disableGrounding = false;
};

// Thread-safe.
class LocalChat {
public:
    LocalChat(ConfigStore const& config, llmserver::LocalModels& models, Grounding const& grounding,
        mcp::ToolCatalogue const& tools, Log& log)
        : config_(config)
        , models_(models)
        , grounding_(grounding)
        , tools_(tools)
        , log_(log)
    {
    }

    // Fails with one of the kinds above, or because the server could not be started.
    Result<ChatTurn> prepareTurn(Context const&, ChatRequest const&);

    enum class Fallback { Logged, Silent }; // the second attempt, without tools

    // After an error the stream has not been ended: the caller writes the error and "[DONE]".
    Result<> streamAnswer(Context const&, ChatTurn const&, FrameWriter const&, Fallback);

    Result<std::string> bufferAnswer(Context const&, ChatTurn const&);

private:
    Result<llmserver::Endpoint> startServer(Context const&, std::string const& modelID);
    LoopInput withoutTools(LoopInput refused);

    ConfigStore const& config_;
    llmserver::LocalModels& models_;
    Grounding const& grounding_;
    mcp::ToolCatalogue const& tools_;
    Log& log_;
};

} // namespace zelvik::chat
