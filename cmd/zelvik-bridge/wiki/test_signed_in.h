// An offline wiki whose bridge is signed in to a cloud.
#pragma once

#include "testing/cloud.h"
#include "wiki/test_wiki.h"

#include <gmock/gmock.h>

namespace zelvik::testing {

class SignedInWiki : public TestWiki {
protected:
    explicit SignedInWiki(Workspace workspace = {})
        : cloud(std::move(workspace))
    {
        configure([&](Config& settings) {
            settings.api_base = cloud.base();
            settings.access_token = cloud.token;
        });
    }

    void configure(std::function<void(Config&)> const& change) { ASSERT_TRUE(config.change(change)); }

    // The first column of each row.
    std::vector<std::string> column(std::string_view sql)
    {
        auto rows = cache->read(context, sql);
        EXPECT_TRUE(rows) << rows.error().text();
        std::vector<std::string> all;
        while (rows && rows->next().value_or(false))
            all.emplace_back(rows->text(0));
        return all;
    }

    Cloud cloud;
};

} // namespace zelvik::testing
