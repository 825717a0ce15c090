#include "testing/sample_workspace.h"

#include "base/time_text.h"
#include "lib/documents/body_text.h"
#include "net/http_client.h"
#include "testing/cloud.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <set>

namespace zelvik::testing {
namespace {

TEST(SampleWorkspace, IsCompleteAndConsistent)
{
    auto const workspace = readSampleWorkspace();
    ASSERT_TRUE(workspace) << workspace.error().text();
    EXPECT_GE(workspace->documents.size(), 30u);
    std::set<std::uint64_t> ids;
    for (auto const& document : workspace->documents) {
        EXPECT_TRUE(ids.insert(document.ID).second) << document.Slug << " has a duplicate ID";
        EXPECT_TRUE(document.DocumentSpaceID) << document.Slug;
        EXPECT_FALSE(document.Title.empty() || document.Summary.empty()) << document.Slug;
        EXPECT_FALSE(flattenBodyText(document.Body).empty()) << document.Slug;
        auto const created = parseRfc3339(document.CreatedAt);
        auto const updated = parseRfc3339(document.UpdatedAt);
        EXPECT_TRUE(created && updated && *created <= *updated) << document.Slug;
    }
    ids.clear();
    for (auto const& skill : workspace->skills) {
        EXPECT_TRUE(ids.insert(skill.ID).second) << skill.Key << " has a duplicate ID";
        EXPECT_TRUE(skill.Deleted || !(skill.Name.empty() || skill.Description.empty() || skill.Body.empty()))
            << skill.Key;
    }
    EXPECT_TRUE(json::decode<json::Object>(workspace->permissionRuleset.Body));
    for (auto const* const tools : { &workspace->tools, &workspace->builderTools }) {
        for (auto const& tool : *tools)
            EXPECT_FALSE(tool.definition.textAt("name").empty());
    }
}

TEST(SampleWorkspace, UsesIdsThatRealWorkspacesDoNot)
{
    auto const workspace = readSampleWorkspace().value();
    Cloud cloud(workspace);
    http::ClientRequest create { .method = "POST", .url = cloud.base() + "/document/" };
    create.headers.set("Authorization", "Bearer " + cloud.token);
    create.body = R"({"Title": "New"})";
    auto const created = json::decode<CloudDocument>(http::send(Context::background(), create).value().body).value();

    std::vector ids { workspace.tenantId, workspace.userId };
    auto documents = workspace.documents;
    documents.push_back(created);
    for (auto const& document : documents)
        ids.insert(ids.end(), { document.ID, document.DocumentSpaceID.value(), document.CreatedByID.value() });
    for (auto const& space : workspace.spaces)
        ids.push_back(space.ID);
    for (auto const& skill : workspace.skills)
        ids.push_back(skill.ID);
    EXPECT_GT(std::ranges::min(ids), 4'000'000'000u);
    EXPECT_LT(std::ranges::max(ids), 1ull << 32);
}

} // namespace
} // namespace zelvik::testing
