// Which page may call which command, and what a page may have opened outside.
#pragma once

#include "base/result.h"

#include <string_view>

namespace zelvik {

struct Caller {
    std::string_view window;  // the label
    std::string_view address; // of the page that stands in it now
};

// Commands of the shell's windowing layer are named "plugin:{area}|{command}"; they must be on the list. All others are
// the shell's own. Both kinds answer only to the shell's windows, while these show its own pages or those of the
// development server. The failure is the text that the page gets.
Result<> check_access(Caller const&, std::string_view command);

// Web addresses, mail and telephone links. Anything else, files above all, is not opened for a page.
bool may_open_outside(std::string_view target);

} // namespace zelvik
