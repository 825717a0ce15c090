/*
 * Checks what an assistant gets from SkillDelivery while a scripted cloud answers: instructions,
 * the listing and loading of skills, prompts, and the reports that the cloud receives. The cache
 * is filled by a single refresh(), by the background loop after startLoop(), or directly with
 * replace. Many texts are compared in full, so a changed line break in the delivery code shows up
 * here.
 */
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

// The tests rely on the sample skills of the base class: safety and tone, with IDs 1 and 2, are
// always on; glue and solder are loaded on demand.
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
        // The skill must be in the cache already, as get returns null for an unknown key.
        auto const skill = cache_.get(key);
        auto const file = (home_ / (key + ".md")).string();
        // A hash given by the caller replaces only the recorded content hash; the file on disk and
        // its entry in target_hashes still agree.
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
        // value() throws if the tool wasn't recognised, and the star unwraps the Result. An error
        // message of load_skill is an ordinary result with isError set.
        return json::encode(*delivery_.call(context_, "load_skill", arguments).value());
    }

    SkillDelivery delivery_ { config_, cache_, sync_, tasks_ };
};

TEST_F(SkillDeliveryTest, AnEmptyCacheOffersNothing)
{
    // Without a token awaitAlwaysOn returns at once, so this test doesn't wait two seconds.
    signIn("");
    EXPECT_EQ(delivery_.alwaysOnInstructions(context_), "");
    EXPECT_THAT(delivery_.definitions(context_), IsEmpty());
    EXPECT_THAT(delivery_.prompts(), IsEmpty());
    EXPECT_FALSE(delivery_.prompt(context_, "glue"));
    EXPECT_FALSE(delivery_.call(context_, "zelvik_search", {}));
}

TEST_F(SkillDeliveryTest, AlwaysOnInstructionsWaitForTheFirstRefresh)
{
    // Safety fails after a delay, so the text has only tone. It would be empty if the call didn't
    // wait, as nothing is cached at the start.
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
    // These two requests get no answer, so the refresh can't finish; the always-on skills must be
    // published before that.
    for (char const* path : { "/ai-skill/cli/skill/3", "/ai-skill/cli/skill/4" })
        cloud_.script(path, { .sent = testing::Cloud::Script::Nothing });
    startLoop();
    EXPECT_THAT(delivery_.alwaysOnInstructions(context_), AllOf(HasSubstr("## Safety"), HasSubstr("## tone")));
    // Empty, because the on-demand skills are still missing and the always-on instructions fit the
    // limit.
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
    // One background task sends both reports in turn, so their order is fixed by the order of the
    // keys.
    EXPECT_THAT(reports(2),
        ElementsAre(R"({"SkillID":1,"Version":3,"Harness":"bridge-mcp","Action":"mcp-instructions"})",
            R"({"SkillID":2,"Version":1,"Harness":"bridge-mcp","Action":"mcp-instructions"})"));
}

TEST_F(SkillDeliveryTest, SkillsInstalledAsFilesAreLeftOut)
{
    startLoop();
    // install takes the skills from the cache, so they have to be loaded first.
    sync_.awaitAlwaysOn(context_, 10s);
    install("tone");
    EXPECT_THAT(delivery_.alwaysOnInstructions(context_), AllOf(HasSubstr("## Safety"), Not(HasSubstr("## tone"))));
    // With both installed, not even the introduction is sent.
    install("safety");
    EXPECT_EQ(delivery_.alwaysOnInstructions(context_), "");
    // ID and version still match; the content hash alone brings the skill back.
    install("safety", "different hash");
    EXPECT_THAT(delivery_.alwaysOnInstructions(context_), HasSubstr("## Safety"));
}

TEST_F(SkillDeliveryTest, LoadsASkillAndReportsIt)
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
    EXPECT_THAT(reports(1), ElementsAre(R"({"SkillID":3,"Version":2,"Harness":"bridge-mcp","Action":"mcp-load"})"));
    // Signing out keeps the cache, because followSignIn returns before it compares owners when
    // there is no token.
    signIn("");
    EXPECT_EQ(load({ { "name", "glue" } }), glue);
    EXPECT_THAT(reports(1), SizeIs(1)) << "no report while signed out";

    // A number isn't text, a blank is trimmed to nothing, and case matters. The message for " tape
    // " shows the key after trimming.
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

// Claude Code cuts instructions and descriptions after 2048 characters.
TEST_F(SkillDeliveryTest, EverySkillCanBeFoundWhenTheTextsAreCut)
{
    auto const skill = [](std::string key, std::string activation, std::string body) {
        return std::pair(key,
            std::make_shared<cachedSkill const>(cachedSkill {
                .Key = key, .Description = std::string(60, 'd'), .Body = std::move(body), .Activation = activation }));
    };
    skillCache::ByKey skills { skill("long", "always_on", std::string(3000, 'x')), skill("tone", "always_on", "Kind") };
    signIn("");
    cache_.replace(skills);
    // The body of "long" alone passes the limit and pushes "tone" out of the part that arrives, so
    // both keys must be named before it.
    EXPECT_THAT(delivery_.alwaysOnInstructions(context_).substr(0, 2048),
        HasSubstr(R"(load each one that you can't read to its end with the tool load_skill: "long", "tone")"));
    // An always-on skill is listed here only because the instructions are too long.
    EXPECT_THAT(delivery_.definitions(context_).at(0).textAt("description"), HasSubstr("- long: ddd"));

    // The lines of skill10 to skill39 take 2 + 7 + 2 + 60 + 1 = 72 characters each, 2160 together,
    // so the list can't stay in the tool's description.
    for (int i = 0; i < 40; ++i)
        skills.insert(skill(fmt::format("skill{}", i), "", "Do it"));
    cache_.replace(skills);
    auto const definition = delivery_.definitions(context_).at(0);
    EXPECT_LT(definition.textAt("description").size(), 2048);
    auto const* const argument = definition.find("inputSchema")->find("properties")->find("name");
    EXPECT_THAT(std::string(argument->textAt("description")), AllOf(HasSubstr("- skill39: ddd"), HasSubstr("- long")));
}

// An assistant stays open meanwhile, and the cloud's event stream may be silent for hours.
TEST_F(SkillDeliveryTest, OffersNothingOfAnotherOrganisation)
{
    startLoop();
    EXPECT_THAT(delivery_.alwaysOnInstructions(context_), HasSubstr("Unplug it first."));
    // Makes sure that the old cloud's stream has been requested before the settings change.
    cloud_.waitForRequests("/ai-skill/sse", 1);
    testing::Cloud const other(
        { .skills = { { .ID = 1, .Key = "bake", .Body = "Rest.", .Activation = "always_on" } } });
    ASSERT_TRUE(config_.change([&](Config& config) {
        config.api_base = other.base();
        config.access_token = other.token;
    }));
    // This first access empties the cache through followSignIn, without any event from the old
    // cloud.
    EXPECT_THAT(load({ { "name", "glue" } }), HasSubstr("no skill with key"));
    // The change of owner has also reset alwaysOnLoaded_, so this waits for the other cloud's
    // skills.
    EXPECT_THAT(delivery_.alwaysOnInstructions(context_), AllOf(HasSubstr("Rest."), Not(HasSubstr("Unplug"))));
}

TEST_F(SkillDeliveryTest, LoadingDoesNotWaitForTheReport)
{
    refresh();
    // The reports get no answer, so a call that waited for its report would hang until the request
    // times out.
    cloud_.script("/ai-skill/cli/sync-event", { .sent = testing::Cloud::Script::Nothing });
    auto const start = SteadyClock::now();
    EXPECT_THAT(load({ { "name", "glue" } }), HasSubstr("Wood: white."));
    EXPECT_TRUE(delivery_.prompt(context_, "glue"));
    // Below the 10 seconds that reportSkillDelivery allows a request, so waiting for even one
    // report would fail here.
    EXPECT_LT(SteadyClock::now() - start, 5s);
    EXPECT_THAT(reports(2), SizeIs(2));
}

TEST_F(SkillDeliveryTest, ListsOnDemandSkillsAsPrompts)
{
    refresh();
    std::vector<std::string> listed;
    for (auto const& prompt : delivery_.prompts())
        listed.push_back(prompt.name + ": " + prompt.description);
    // Safety and tone don't appear, since prompts() takes only the triggered skills.
    EXPECT_THAT(listed, ElementsAre("glue: Which glue holds what", "solder: Solder"));

    auto const tone = delivery_.prompt(context_, " tone ");
    ASSERT_TRUE(tone) << "always-on skills can also be fetched by key";
    // Without a description, summary() falls back to the title.
    EXPECT_EQ(tone->description, "tone");
    EXPECT_EQ(tone->text, "# tone\n\n_Skill \"tone\" from Zelvik, version 1._\n\nBe kind.");
    EXPECT_THAT(reports(1), ElementsAre(R"({"SkillID":2,"Version":1,"Harness":"bridge-mcp","Action":"mcp-load"})"));
    EXPECT_FALSE(delivery_.prompt(context_, "tape"));
}

} // namespace
} // namespace zelvik::skills
