// Adds to a local chat turn the prompt, an overview of the wiki and the search hits for the user's question. Reads only
// the cache, and never fails: what cannot be read is left out.
#pragma once

#include "base/log.h"
#include "chat/messages.h"
#include "core/config_file.h"
#include "wiki/hybrid_search.h"

namespace zelvik::chat {

// A document that an answer is grounded on, as the client sees it.
struct groundSource {
    std::int64_t ID = 0;
    std::string Title;
    std::string Route;
    std::string Reason;

    static constexpr auto fields
        = json::fields(json::field("ID", &groundSource::ID), json::field("Title", &groundSource::Title),
            json::field("Route", &groundSource::Route), json::optional("Reason", &groundSource::Reason));
};

// The same document as the model sees it.
struct groundDoc {
    std::int64_t ID = 0;
    std::string Title;
    std::string Excerpt;
};

struct GroundingFloor {
    std::string text; // an overview of the wiki, and the excerpts found for the question; may be empty
    std::vector<groundSource> sources;
};

struct AssembledMessages {
    Messages messages;
    std::vector<groundSource> sources;
};

// Thread-safe.
class Grounding {
public:
    Grounding(
        ConfigStore const& config, DB& cache, wiki::WikiQueries const& queries, wiki::HybridSearch& search, Log& log)
        : config_(config)
        , cache_(cache)
        , queries_(queries)
        , search_(search)
        , log_(log)
    {
    }

    // The prompt synced from the cloud, or the built-in one.
    std::string resolveLocalChatBase() const;

    // The overview and the five best search hits. `lean` is for models with tools, which can read documents themselves:
    // they get snippets, other models the beginning of each document.
    GroundingFloor buildGroundingFloor(Context const&, std::string_view lastUserText, bool lean) const;

    // One system message, which includes the client's own system texts, followed by the client's other messages.
    AssembledMessages assembleMessages(Context const&, Messages const&, bool useTools, bool disableGrounding) const;

private:
    std::string buildAmbientContext(Context const&, std::uint64_t tenant) const;
    std::string excerptOf(Context const&, std::uint64_t tenant, wiki::docRow const& hit) const;

    ConfigStore const& config_;
    DB& cache_;
    wiki::WikiQueries const& queries_;
    wiki::HybridSearch& search_;
    Log& log_;
};

// A header and one section per document. The section that exceeds the budget in bytes is cut to as many characters as
// there are bytes left, and is the last.
std::string buildGroundingSystemContent(std::vector<groundDoc> const&, std::size_t budget);

// The grounding_sources event; empty if there are no sources.
std::string groundingSourcesFrame(std::vector<groundSource> const&);

} // namespace zelvik::chat
