#include "permission/permission.h"

namespace zelvik::permission {

permissionRuleset Permission::resolveRuleset(DB& cache)
{
    auto rows = cache.read(Context::background(), "SELECT body FROM permission_ruleset_cache WHERE id = 1");
    bool const synced = rows && rows->next().value_or(false);
    return rulesetInForce(synced ? rows->text(0) : "");
}

} // namespace zelvik::permission
