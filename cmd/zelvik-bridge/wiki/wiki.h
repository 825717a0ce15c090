// The offline wiki: queries, search, and the MCP tools that read and write it.
#pragma once

#include "wiki/edit_tools.h"
#include "wiki/hybrid_search.h"
#include "wiki/synced_tools.h"
#include "wiki/wiki_tools.h"
#include "wiki/write_tools.h"

namespace zelvik::wiki {

struct Wiki {
    Wiki(ConfigStore const& config, DB& cache, embeddings::SemanticSearch& semanticSearch, Log& log)
        : queries(cache)
        , search(cache, queries, semanticSearch)
        , readTools(config, queries, search)
        , writeTools(config, cache)
        , syncedTools(config, cache, log)
    {
    }

    WikiQueries queries;
    HybridSearch search;
    WikiTools readTools;
    WriteTools writeTools;
    SyncedTools syncedTools;
    EditTools editTools;
};

} // namespace zelvik::wiki
