// What stands in front of every route: which pages may call the bridge at all, and what their browser needs to hear.
#pragma once

#include "net/http.h"

namespace zelvik {

http::Handler corsWrap(http::Handler routes);

} // namespace zelvik
