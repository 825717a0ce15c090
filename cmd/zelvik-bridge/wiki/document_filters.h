// The filters of a document listing, parsed from a tool's arguments.
#pragma once

#include "base/json.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace zelvik::wiki {

// 0 or an empty string disables a filter.
struct DocumentFilters {
    std::int64_t space = 0;
    std::string createdAfter; // inclusive; in the cache's time format
    std::string createdBefore;
    std::uint64_t createdBy = 0;
    std::int64_t limit = 50;
    std::int64_t offset = 0;
};

// `user` is the id for "created_by_me"; 0 while signed out.
Result<DocumentFilters> documentListFilters(json::Object const& arguments, std::uint64_t user);

// Converts an RFC 3339 time or a date to UTC with whole seconds: "2024-05-01T00:00:00Z".
Result<std::string> normalizeDocumentDate(std::string_view text);

} // namespace zelvik::wiki
