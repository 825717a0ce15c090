// The models that the app-server offers.
#pragma once

#include "lib/airuntimeprotocol/provider_instance.h"

namespace zelvik::airuntime::codex {

struct Models {
    std::vector<airuntimeprotocol::ModelDescriptor> list;
    bool readImages = false; // at least one of them
};

// Takes the reply to "model/list".
Result<Models> parseModels(std::string_view reply);

} // namespace zelvik::airuntime::codex
