// Which documents a list shall hold, as an assistant asks for it.
#pragma once

#include "base/json.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace zelvik::wiki {

// 0 and the empty text leave a condition out.
struct DocumentFilters {
    std::int64_t space = 0;
    std::string createdAfter; // at or after it; as the cache writes its times
    std::string createdBefore;
    std::uint64_t createdBy = 0;
    std::int64_t limit = 50;
    std::int64_t offset = 0;
};

// The arguments of a tool call. The user is whom "created_by_me" means; 0 when nobody is signed in.
Result<DocumentFilters> documentListFilters(json::Object const& arguments, std::uint64_t user);

// A time with any offset, or a date alone, as UTC with whole seconds: "2024-05-01T00:00:00Z".
Result<std::string> normalizeDocumentDate(std::string_view text);

} // namespace zelvik::wiki
