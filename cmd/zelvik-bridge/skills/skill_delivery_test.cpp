#include "skills/skill_delivery.h"

#include "base/crypto.h"
#include "skills/test_organisation.h"

namespace zelvik::skills {
namespace {

using namespace std::chrono_literals;
using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::SizeIs;

class SkillDeliveryTest : public testing::Organisation {
protected:
    void refresh() { ASSERT_TRUE(sync_.RefreshSkills(context_)); }

    // Waits for `count` delivery reports and returns their bodies.
    std::vector<std::string> reports(std::size_t count) const
    {
        std::vector<std::string> bodies;
        for (auto const& request : cloud_.waitForRequests("/ai-skill/cli/sync-event", count))
            bodies.push_back(request.body);
        return bodies;
    }

    // Simulates the companion tool installing the skill's current revision.
    void install(std::string const& key, std::string hash = "")
    {
        auto const skill = cache_.get(key);
        auto const file = (home_ / (key + ".md")).string();
        json::Object const entry {
            { "source_origin", cloud_.base() },
            { "source_tenant_id", 9 },
            { "source_skill_id", skill->ID },
            { "source_revision", skill->Version },
            { "source_content_hash", hash.empty() ? skill->ContentHash : hash },
            { "target_paths", json::Array { file } },
            { "target_hashes", json::Object { { file, crypto::sha256Hex(skill->Body) } } },
        };
        json::Object const lock { { "wiki_url", cloud_.base() }, { "tenant_id", 9 },
            { "skills", json::Object { { key, entry } } } };
        auto const folder = home_ / "zelvik" / key;
        ASSERT_TRUE(makeFolder(folder, Access::Private));
        ASSERT_TRUE(replaceFile(file, skill->Body, Access::Private));
        ASSERT_TRUE(replaceFile(folder / "sync.lock", json::encode(lock), Access::Private));
    }

    std::string load(json::Object const& arguments)
    {
        return json::encode(*delivery_.call(context_, "load_skill", arguments).value());
    }

    SkillDelivery delivery_ { config_, cache_, sync_, tasks_ };
};

TEST_F(SkillDeliveryTest, AnEmptyCacheOffersNothing)
{
    signIn("");
    EXPECT_EQ(delivery_.alwaysOnInstructions(context_), "");
    EXPECT_THAT(delivery_.definitions(context_), IsEmpty());
    EXPECT_THAT(delivery_.prompts(), IsEmpty());
    EXPECT_FALSE(delivery_.prompt(context_, "glue"));
    EXPECT_FALSE(delivery_.call(context_, "zelvik_search", {}));
}

TEST_F(SkillDeliveryTest, AlwaysOnInstructionsWaitForTheFirstRefresh)
{
    cloud_.script("/ai-skill/cli/skill/1", { .status = 500, .delay = 20ms });
    startLoop();
    EXPECT_EQ(delivery_.alwaysOnInstructions(context_), R"(# Organisation skills (always-on)

The following operational instructions are maintained in Zelvik and apply to every conversation on this server.

---

## tone

Be kind.
)");
}

TEST_F(SkillDeliveryTest, AlwaysOnInstructionsDoNotWaitForTheOtherSkills)
{
    for (char const* path : { "/ai-skill/cli/skill/3", "/ai-skill/cli/skill/4" })
        cloud_.script(path, { .sent = testing::Cloud::Script::Nothing });
    startLoop();
    EXPECT_THAT(delivery_.alwaysOnInstructions(context_), AllOf(HasSubstr("## Safety"), HasSubstr("## tone")));
    EXPECT_THAT(delivery_.definitions(context_), IsEmpty());
}

TEST_F(SkillDeliveryTest, AlwaysOnSkillsAreReportedIndividually)
{
    startLoop();
    EXPECT_THAT(delivery_.alwaysOnInstructions(context_), HasSubstr(R"(
---

## Safety

_Before every repair_

Unplug it first.

---

## tone

Be kind.
)"));
    EXPECT_THAT(reports(2),
        ElementsAre(R"({"SkillID":1,"Version":3,"Harness":"bridge-mcp","Action":"mcp-instructions"})",
            R"({"SkillID":2,"Version":1,"Harness":"bridge-mcp","Action":"mcp-instructions"})"));
}

TEST_F(SkillDeliveryTest, SkillsInstalledAsFilesAreLeftOut)
{
    startLoop();
    sync_.awaitAlwaysOn(context_, 10s);
    install("tone");
    EXPECT_THAT(delivery_.alwaysOnInstructions(context_), AllOf(HasSubstr("## Safety"), Not(HasSubstr("## tone"))));
    install("safety");
    EXPECT_EQ(delivery_.alwaysOnInstructions(context_), "");
    install("safety", "different hash");
    EXPECT_THAT(delivery_.alwaysOnInstructions(context_), HasSubstr("## Safety"));
}

TEST_F(SkillDeliveryTest, LoadsASkillAndReportsItFirst)
{
    refresh();
    auto const definitions = delivery_.definitions(context_);
    ASSERT_EQ(definitions.size(), 1u);
    EXPECT_EQ(definitions[0].textAt("description"),
        "Load the full body of an organisation skill by key. Call this when a skill below is relevant to the task. "
        "Available skills:\n- glue: Which glue holds what\n- solder: Solder\n");

    std::string const glue
        = R"({"content":[{"text":"# Glue\n\n_Skill \"glue\" from Zelvik, version 2._\n\nWood: white.",)"
          R"("type":"text"}]})";
    EXPECT_EQ(load({ { "name", " glue\n" } }), glue);
    EXPECT_THAT(cloud_.requests("/ai-skill/cli/sync-event"), SizeIs(1)) << "reported before the response";
    EXPECT_THAT(reports(1), ElementsAre(R"({"SkillID":3,"Version":2,"Harness":"bridge-mcp","Action":"mcp-load"})"));
    signIn("");
    EXPECT_EQ(load({ { "name", "glue" } }), glue);
    EXPECT_THAT(reports(1), SizeIs(1)) << "no report while signed out";

    for (auto const& [argument, message] : std::initializer_list<std::pair<json::Value, char const*>> {
             { 5, "load_skill: 'name' argument is required" },
             { " ", "load_skill: 'name' argument is required" },
             { " tape ", R"(load_skill: no skill with key \"tape\")" },
             { "Glue", R"(load_skill: no skill with key \"Glue\")" },
         }) {
        EXPECT_EQ(load({ { "name", argument } }),
            fmt::format(R"({{"content":[{{"text":"{}","type":"text"}}],"isError":true}})", message));
    }
}

TEST_F(SkillDeliveryTest, ListsOnDemandSkillsAsPrompts)
{
    refresh();
    std::vector<std::string> listed;
    for (auto const& prompt : delivery_.prompts())
        listed.push_back(prompt.name + ": " + prompt.description);
    EXPECT_THAT(listed, ElementsAre("glue: Which glue holds what", "solder: Solder"));

    auto const tone = delivery_.prompt(context_, " tone ");
    ASSERT_TRUE(tone) << "always-on skills can also be fetched by key";
    EXPECT_EQ(tone->description, "tone");
    EXPECT_EQ(tone->text, "# tone\n\n_Skill \"tone\" from Zelvik, version 1._\n\nBe kind.");
    EXPECT_THAT(reports(1), ElementsAre(R"({"SkillID":2,"Version":1,"Harness":"bridge-mcp","Action":"mcp-load"})"));
    EXPECT_FALSE(delivery_.prompt(context_, "tape"));
}

} // namespace
} // namespace zelvik::skills
