// Asks the cloud about a new sign-in before it replaces the stored one.
#pragma once

#include "cloud/cloud_client.h"

namespace zelvik::cloud {

// Fails with the reason if the cloud refuses `next`, or if its address can't be reached while the cloud of `current`
// accepts that sign-in. Any other answer, or none within two seconds, says nothing against `next`.
Result<> checkSignIn(Context const&, CloudAccount const& next, CloudAccount const& current);

} // namespace zelvik::cloud
