// The conversation that a coding tool works for, passed through the environment to the stdio bridges it starts.
#pragma once

#include "base/result.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik::toolcontext {

// The secret that authenticates the builder events of one conversation's tool process.
struct ToolNonce {
    std::string text;
};

// The conversation that a chat request belongs to.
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

// Whether a chat works on a site or a design system.
bool localBuilderContextValid(std::string_view feature, std::uint64_t siteID, std::uint64_t designSystemID);

ToolNonce newLocalToolNonce(); // empty only if the random source fails

// The environment entries that give a tool process its builder context; none for a chat without a builder.
std::vector<std::string> localBuilderContextEnv(ToolNonce const&, codeAgentChatRequest const&);

// This process's context; none unless it was started for a builder's conversation.
std::optional<localBuilderContext> localBuilderContextFromEnv();

std::string encodeLocalToolIDs(std::vector<std::uint64_t> const&); // without zeros
std::vector<std::uint64_t> parseLocalToolIDs(std::string_view);    // the valid ids, without duplicates
std::uint64_t parseLocalToolID(std::string_view);                  // 0 if invalid

} // namespace zelvik::toolcontext
