// Whether a coding tool can serve turns, as its provider reports it.
#pragma once

#include "launch/setup_status.h"
#include "lib/airuntimeprotocol/provider_instance.h"

namespace zelvik::providers {

// The tool versions that Zelvik was tested with. An older one is refused, a newer one is not.
struct managedCompatibility {
    std::string Minimum; // empty for no minimum
    std::string Maximum;
};

airuntimeprotocol::AdapterHealth managedHealth(
    launch::managedSetupStatus const&, managedCompatibility const&, Time now);

} // namespace zelvik::providers
