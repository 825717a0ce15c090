// The checks of the doctor's report that this desktop can make by itself.
#pragma once

#include "lib/airuntimeprotocol/provider_instance.h"
#include "services/airuntime/doctor.h"

namespace zelvik::sessions {

// For a normalised request, and the registered provider instances or the failure to list them.
std::vector<airuntime::AIRuntimeDoctorCheck> localDoctorChecks(
    airuntime::DoctorRequest const&, Result<std::vector<airuntimeprotocol::ProviderInstance>>, Time now);

} // namespace zelvik::sessions
