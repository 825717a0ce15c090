// What the wiki tools answer: text for the model to read, and the same rows as data.
#pragma once

#include "mcp/tool.h"
#include "wiki/wiki_queries.h"

namespace zelvik {

mcpResult mcpResultRows(std::string_view label, std::vector<docRow> const&, std::string_view note = {});
mcpResult mcpResultRows(std::string_view label, std::vector<spaceRow> const&);
mcpResult mcpResultDocuments(std::string_view label, DocumentList const&, DocumentFilters const&);
mcpResult mcpResultDoc(fullDoc const&);

} // namespace zelvik
