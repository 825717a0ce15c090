/*
 * Checks that a delegation has its URL and token; TenantCode may be blank.
 */
#include "lib/airuntimeprotocol/lifecycle_delegation.h"

#include "lib/airuntimeprotocol/identifiers.h"

namespace zelvik::airuntimeprotocol {

bool lifecycleProfileDelegation::complete() const
{
    return !anyBlank(URL, Token);
}

} // namespace zelvik::airuntimeprotocol
