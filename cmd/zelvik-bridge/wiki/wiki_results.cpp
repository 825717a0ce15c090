#include "wiki/wiki_results.h"

#include "base/text.h"

namespace zelvik::wiki {

namespace {

std::string orNil(std::optional<std::int64_t> id)
{
    return id ? fmt::format("{}", *id) : "<nil>";
}

std::string renderDocRows(std::string_view label, std::vector<docRow> const& rows)
{
    auto text = fmt::format("{}:\n", label);
    if (rows.empty())
        text += "  (no results)";
    for (auto const& row : rows) {
        text += fmt::format("- [{}] {}\n  updated_at: {}; space_id: {}\n  {}\n", row.id, row.title, row.updated_at,
            orNil(row.space_id), row.snippet);
    }
    return text;
}

std::string renderDocumentMetadataRows(
    std::string_view label, std::vector<documentMetadataRow> const& rows, std::int64_t total)
{
    auto text = fmt::format("{} (total: {}):\n", label, total);
    if (rows.empty())
        text += "  (no results)";
    for (auto const& row : rows) {
        text += fmt::format("- [{}] {}\n  created_at: {}; created_by_id: {}; updated_at: {}; space_id: {}\n", row.id,
            row.title, row.created_at, orNil(row.created_by_id), row.updated_at, orNil(row.space_id));
        if (!row.summary.empty())
            text += fmt::format("  {}\n", row.summary);
    }
    return text;
}

std::string renderMapRows(std::string_view label, std::vector<spaceRow> const& rows)
{
    auto text = fmt::format("{}:\n", label);
    if (rows.empty())
        text += "  (none)";
    for (auto const& row : rows)
        text += fmt::format("- [{}] {}\n", row.id, row.name);
    return text;
}

template <class Row>
json::Raw rowsAsJSON(std::vector<Row> const& rows)
{
    return { json::encode(rows) };
}

} // namespace

mcp::mcpResult mcpResultRows(std::string_view label, std::vector<docRow> const& rows, std::string_view note)
{
    auto result
        = mcp::structuredResult(renderDocRows(label, rows).append(note), json::Object { { "rows", rowsAsJSON(rows) } });
    if (!note.empty())
        result["structuredContent"]["note"] = text::trim(note);
    return result;
}

mcp::mcpResult mcpResultRows(std::string_view label, std::vector<spaceRow> const& rows)
{
    // Clients expect null instead of an empty list.
    return mcp::structuredResult(renderMapRows(label, rows),
        json::Object { { "rows", rows.empty() ? json::Value() : json::Value(rowsAsJSON(rows)) } });
}

mcp::mcpResult mcpResultDocuments(std::string_view label, DocumentList const& list, DocumentFilters const& filters)
{
    return mcp::structuredResult(renderDocumentMetadataRows(label, list.rows, list.total),
        json::Object { { "total", list.total }, { "limit", filters.limit }, { "offset", filters.offset },
            { "rows", rowsAsJSON(list.rows) } });
}

mcp::mcpResult mcpResultDoc(fullDoc const& document, std::string_view body)
{
    return mcp::structuredResult(fmt::format("# {}\n\n{}", document.title, body),
        json::Object { { "id", document.id }, { "title", document.title }, { "summary", document.summary },
            { "space_id", document.space_id ? json::Value(*document.space_id) : json::Value() },
            { "updated_at", document.updated_at } });
}

} // namespace zelvik::wiki
