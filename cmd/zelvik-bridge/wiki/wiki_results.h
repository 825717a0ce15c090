// The results of the wiki tools: text for the model, and the same rows as structured data.
#pragma once

#include "mcp/tool.h"
#include "wiki/wiki_queries.h"

namespace zelvik::wiki {

mcp::mcpResult mcpResultRows(std::string_view label, std::vector<docRow> const&, std::string_view note = {});
mcp::mcpResult mcpResultRows(std::string_view label, std::vector<spaceRow> const&);
mcp::mcpResult mcpResultDocuments(std::string_view label, DocumentList const&, DocumentFilters const&);
mcp::mcpResult mcpResultDoc(fullDoc const&, std::string_view body);

} // namespace zelvik::wiki
