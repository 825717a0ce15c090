// Asks the cloud about a new sign-in before it replaces the stored one.
#pragma once

#include "cloud/cloud_client.h"

namespace zelvik::cloud {

// Fails with the reason if the cloud refuses `next`, or if no cloud is at its address. Without a connection, when the
// cloud of `current` doesn't answer either, nothing speaks against `next`. Takes up to ten seconds.
Result<> checkSignIn(Context const&, CloudAccount const& next, CloudAccount const& current);

} // namespace zelvik::cloud
