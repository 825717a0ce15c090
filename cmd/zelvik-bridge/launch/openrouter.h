// A model backend that a run uses in place of the coding tool's own subscription.
#pragma once

#include "base/text.h"

#include <string>

namespace zelvik::launch {

struct openRouterOverride {
    std::string BaseURL;
    std::string Model;
    std::string APIKey; // never logged or saved

    bool active() const { return !text::isBlank(APIKey) && !text::isBlank(BaseURL); }
};

} // namespace zelvik::launch
