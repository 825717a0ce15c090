/*
 * Turns a tool's loosely typed arguments into filters for a document listing. Dates are brought
 * into one notation, numbers are forced into range, and the first invalid date or a missing user
 * ends the parsing with an error.
 */
#include "wiki/document_filters.h"

#include "base/text.h"
#include "base/time_text.h"
#include "mcp/tool.h"

#include <algorithm>

namespace zelvik::wiki {

namespace {

constexpr std::int64_t defaultLimit = 50;
constexpr std::int64_t maxLimit = 200;

// A missing or blank date yields an empty string, which disables the filter. An invalid one names
// its argument in the error.
Result<std::string> dateArgument(json::Object const& arguments, std::string_view key)
{
    auto const date = mcp::textArg(arguments, key);
    if (text::trim(date).empty())
        return "";
    return within(key, normalizeDocumentDate(date));
}

} // namespace

Result<DocumentFilters> documentListFilters(json::Object const& arguments, std::uint64_t user)
{
    DocumentFilters filters {
        .space = mcp::intArg(arguments, "space_id", 0),
        .createdAfter = TRY(dateArgument(arguments, "created_after")),
        .createdBefore = TRY(dateArgument(arguments, "created_before")),
        .limit = mcp::intArg(arguments, "limit", defaultLimit),
        .offset = std::max<std::int64_t>(mcp::intArg(arguments, "offset", 0), 0),
    };
    // 0 or less becomes 50, and 500 becomes 200.
    filters.limit = filters.limit <= 0 ? defaultLimit : std::min(filters.limit, maxLimit);

    auto const byMe = arguments.find("created_by_me");
    if (byMe != arguments.end() && byMe->second.boolean() == true) {
        // A creator of 0 disables the filter, so going on would list everybody's documents as the
        // user's own.
        if (user == 0)
            return fail("created_by_me requires the signed-in user ID; refresh the desktop session and try again");
        filters.createdBy = user;
    }
    return filters;
}

Result<std::string> normalizeDocumentDate(std::string_view text)
{
    text = text::trim(text);
    auto time = parseRfc3339(text);
    // A bare date such as 2024-05-01 fails the first parse and is read as midnight UTC.
    if (!time)
        time = parseRfc3339(std::string(text) + "T00:00:00Z");
    if (!time)
        return fail("use RFC3339 or YYYY-MM-DD");
    // Drops fractions and converts the offset: 2024-05-01T01:30:00.9+02:00 becomes
    // 2024-04-30T23:30:00Z.
    return formatRfc3339(std::chrono::floor<std::chrono::seconds>(*time));
}

} // namespace zelvik::wiki
