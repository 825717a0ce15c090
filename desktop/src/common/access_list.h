// Access control: which page may call which command, and which URLs a page may open externally.
#pragma once

#include "base/result.h"

#include <string_view>

namespace zelvik {

struct Caller {
    std::string_view window; // the label
    std::string_view url;    // of the window's current page
};

// Commands named "plugin:{area}|{command}" must be on the access list; all others are the shell's own. Both kinds are
// allowed only in the shell's windows, and only for its own pages. The error text is returned to the page.
Result<> check_access(Caller const&, std::string_view command);

// True for pages that the shell serves. In a development build, also for those of the development server.
bool is_own_page(std::string_view url);

// True for http(s), mailto and tel URLs. Pages may not open anything else, in particular no files.
bool may_open_externally(std::string_view target);

} // namespace zelvik
