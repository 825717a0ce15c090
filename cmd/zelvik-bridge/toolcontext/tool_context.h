// Which conversation a coding tool works for, as the bridges that it starts learn it from their environment.
#pragma once

#include "base/result.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik::toolcontext {

// A secret given to one conversation's tool process, by which its builder events are known.
struct ToolNonce {
    std::string text;
};

// What a chat says about the conversation it belongs to.
struct codeAgentChatRequest {
    std::string ConversationID;
    std::string Feature; // "site" and "design" have the builders, "video-project" the video tools
    std::uint64_t SiteID = 0;
    std::uint64_t DesignSystemID = 0;
    std::uint64_t VideoProjectID = 0;
    std::vector<std::uint64_t> VisualReferenceFileIDs;
};

struct localBuilderContext {
    std::string Feature;
    std::string ConversationID;
    std::string Nonce;
    std::uint64_t SiteID = 0;
    std::uint64_t DesignSystemID = 0;
    std::vector<std::uint64_t> VisualReferenceFileIDs;
};

ToolNonce newLocalToolNonce(); // empty only when there is no randomness to be had

// The environment entries that give a tool process its builder context; none for a chat without a builder.
std::vector<std::string> localBuilderContextEnv(ToolNonce const&, codeAgentChatRequest const&);

// This process's own context; nothing unless it is one that a builder works for.
std::optional<localBuilderContext> localBuilderContextFromEnv();

std::string encodeLocalToolIDs(std::vector<std::uint64_t> const&); // without zeros
std::vector<std::uint64_t> parseLocalToolIDs(std::string_view);    // each valid one once
std::uint64_t parseLocalToolID(std::string_view);                  // 0 when it is none

} // namespace zelvik::toolcontext
