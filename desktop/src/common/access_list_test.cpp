#include "common/access_list.h"

#include "common/app_configuration.h"

#include <gtest/gtest.h>

namespace zelvik {
namespace {

TEST(AccessList, AllowsOnlyOwnPagesInOwnWindows)
{
    struct Case {
        Caller caller;
        bool allowed;
    };
    Case const cases[] = {
        { { "main", "zelvik-app://localhost/docs" }, true },
        { { "quick-capture", "zelvik-app://localhost/capture" }, true },
        { { "main", "http://localhost:3001" }, SHOWS_DEVELOPMENT_PAGES },
        { { "main", "http://localhost:3001/capture?x" }, SHOWS_DEVELOPMENT_PAGES },
        { { "other", "zelvik-app://localhost/" }, false },
        { { "Main", "zelvik-app://localhost/" }, false },
        { { "main", "http://localhost:30010/" }, false },
        { { "main", "http://localhost:3001@evil.example/" }, false },
        { { "main", "https://localhost:3001/" }, false },
        { { "main", "https://www.zelvik.example/" }, false },
        { { "main", "zelvik-app.evil.example" }, false },
        { { "main", "" }, false },
    };
    for (auto const& [caller, allowed] : cases) {
        for (auto const command : { "bridge_get_port", "plugin:process|restart" })
            EXPECT_EQ(check_access(caller, command).has_value(), allowed) << caller.window << " at " << caller.url;
    }
}

TEST(AccessList, RejectsPluginCommandsThatAreNotListed)
{
    Caller const page { "main", "zelvik-app://localhost/" };
    for (auto const command : { "plugin:event|listen", "plugin:shell|open", "plugin:window|title" })
        EXPECT_TRUE(check_access(page, command)) << command;
    for (auto const command : { "plugin:window|set_size", "plugin:dialog|open", "plugin:updater|check",
             "plugin:deep-link|register", "plugin:", "plugin:event|Listen" })
        EXPECT_EQ(check_access(page, command).error().text(), fmt::format("Command {} not allowed by ACL", command));
}

TEST(AccessList, OpensOnlyWebMailAndTelephoneLinks)
{
    for (auto const target :
        { "https://zelvik.example", "http://ab", "mailto:me@zelvik.example", "tel:112", "https://äö" })
        EXPECT_TRUE(may_open_externally(target)) << target;
    for (auto const target : { "file:///etc/passwd", "https://", "https:///x", "HTTPS://zelvik.example", " https://a.b",
             "/usr/bin/id", "javascript:alert(1)", "mailto:", "x https://a.b", "" })
        EXPECT_FALSE(may_open_externally(target)) << target;
}

} // namespace
} // namespace zelvik
