#include "services/airuntime/adapters/cursor/requests.h"

#include <gtest/gtest.h>

namespace zelvik::airuntime::cursor {
namespace {

TEST(CursorPermissionOptions, FollowTheDecisionAndItsScope)
{
    std::vector<PermissionOption> const all {
        { "always", "Always allow", "allow_always" },
        { "never", "Don't allow", "reject_once" }, // its name holds "allow", its kind "once"
        { "once", "Allow", "allow_once" },
    };
    std::vector<PermissionOption> const lasting { all[0], all[1] };
    std::vector<PermissionOption> const single { all[1], all[2] };

    struct {
        std::vector<PermissionOption> const& offered;
        char const* decision;
        char const* scope;
        std::optional<std::string> chosen;
    } const cases[] = {
        { all, "allow", "", "once" },
        { all, "approved", "once", "once" },
        { all, "accept", "session", "always" },
        { all, "approve", "always", "always" },
        { all, "deny", "session", "never" },
        { all, "decline", "", "never" },
        { all, "maybe", "", std::nullopt },
        { lasting, "allow", "once", std::nullopt }, // allows no more than the user did
        { single, "allow", "session", std::nullopt },
        { { all[2] }, "reject", "", std::nullopt },
    };
    for (auto const& [offered, decision, scope, chosen] : cases)
        EXPECT_EQ(selectPermissionOption(offered, decision, scope), chosen) << decision << " " << scope;
}

} // namespace
} // namespace zelvik::airuntime::cursor
