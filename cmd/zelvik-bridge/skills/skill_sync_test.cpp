/*
 * Runs the skill sync against a scripted cloud and a test clock. A test either calls RefreshSkills
 * itself and looks at the cache and the log, or starts the loop on a task and follows it from
 * outside. In the second case waitForRequests and waitForSleeper are where test and loop meet: the
 * loop requests the stream after its initial refresh, so once that request has arrived the cache
 * can be checked. The clock is advanced when the loop is known to sleep, since time that passes
 * before a sleep begins would not shorten it.
 */
#include "skills/test_organisation.h"

namespace zelvik::skills {
namespace {

using namespace std::chrono_literals;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::StartsWith;

std::vector<std::string> keys(std::vector<Skill> const& skills)
{
    std::vector<std::string> all;
    for (auto const& skill : skills)
        all.push_back(skill->Key);
    return all;
}

class SkillSyncTest : public testing::Organisation {
protected:
    // Replaces the manifest.
    void list(std::vector<testing::CloudSkill> const& skills)
    {
        // Only the answer for the manifest changes. The records under /ai-skill/cli/skill/ stay as
        // they are, so a test can make the two disagree.
        json::Array manifest;
        for (auto const& skill : skills) {
            manifest.push_back(json::Object { { "ID", skill.ID }, { "Key", skill.Key }, { "Version", skill.Version },
                { "Activation", skill.Activation }, { "Deleted", skill.Deleted } });
        }
        cloud_.script("/ai-skill/cli/manifest", { .body = json::encode(json::Value(manifest)) });
    }

    // Counts manifest requests, failed ones included. A refresh while signed out sends none and
    // isn't counted.
    std::size_t refreshes() const { return cloud_.requests("/ai-skill/cli/manifest").size(); }
};

TEST_F(SkillSyncTest, ARefreshLoadsTheSkillsInTheManifest)
{
    ASSERT_TRUE(sync_.RefreshSkills(context_));
    // The fixture lists tone before safety and solder before glue, so the order expected here is
    // not the one in which the skills were set up.
    EXPECT_THAT(keys(cache_.snapshot().alwaysOn), ElementsAre("safety", "tone"));
    EXPECT_THAT(keys(cache_.snapshot().triggered), ElementsAre("glue", "solder"));
    EXPECT_EQ(cache_.get("safety")->Version, 3);
    EXPECT_EQ(cache_.get("safety")->ContentHash.size(), 64u);
    ASSERT_TRUE(cache_.get("tape")) << "a tombstone";
    EXPECT_TRUE(cache_.get("tape")->Deleted);
    EXPECT_FALSE(cache_.get("paint"));
    // Two always on, two triggered and the tombstone make five.
    EXPECT_THAT(log_.take(), ElementsAre("skills refreshed: 5 entries"));
}

// The manifest is the fixture's: safety has version 3 and tone is always on. The scripted records
// contradict it in key, version and activation.
TEST_F(SkillSyncTest, TheManifestOverridesTheRecordExceptForActivation)
{
    cloud_.script("/ai-skill/cli/skill/1", { .body = R"({"ID": 1, "Key": "SAFETY", "Version": 1, "Body": "b"})" });
    cloud_.script("/ai-skill/cli/skill/2", { .body = R"({"ID": 2, "Key": "tone", "Activation": "on_demand"})" });
    ASSERT_TRUE(sync_.RefreshSkills(context_));
    EXPECT_THAT(keys(cache_.snapshot().alwaysOn), ElementsAre("safety")) << "the record has no activation";
    EXPECT_EQ(cache_.get("safety")->Version, 3);
    EXPECT_THAT(keys(cache_.snapshot().triggered), Contains("tone")) << "the record's activation wins";
}

TEST_F(SkillSyncTest, ASkillThatCannotBeFetchedIsMissingUntilTheNextRefresh)
{
    ASSERT_TRUE(sync_.RefreshSkills(context_));
    log_.take();
    cloud_.script("/ai-skill/cli/skill/3", { .status = 500, .body = "dusty", .times = 1 });
    // Glue needs a version other than the 2 already loaded, or its text would not be fetched and
    // the scripted error not met. Solder is unchanged, and the other three skills are gone from
    // the manifest, which leaves one entry.
    list({ { .ID = 3, .Key = "glue", .Version = 3 }, { .ID = 4, .Key = "solder" } });
    ASSERT_TRUE(sync_.RefreshSkills(context_));
    // The old text of glue is dropped too: version 2 does not stand in for a version 3 that
    // failed.
    EXPECT_FALSE(cache_.get("glue"));
    EXPECT_THAT(
        log_.take(), ElementsAre("skill refresh: fetch skill 3: HTTP 500: dusty", "skills refreshed: 1 entries"));
    // The error was scripted for one request, so this fetch gets the workspace's own record.
    ASSERT_TRUE(sync_.RefreshSkills(context_));
    EXPECT_TRUE(cache_.get("glue"));
}

TEST_F(SkillSyncTest, ATextThatChangedUnderTheSameVersionIsFetched)
{
    // Both rounds list version 1 and differ only in UpdatedAt, so that field alone has to cause
    // the second fetch.
    for (char const* const text : { "old", "new" }) {
        cloud_.script("/ai-skill/cli/manifest",
            { .body = fmt::format(R"([{{"ID": 3, "Key": "glue", "Version": 1, "UpdatedAt": "{}"}}])", text) });
        cloud_.script("/ai-skill/cli/skill/3", { .body = fmt::format(R"({{"Body": "{}"}})", text) });
        ASSERT_TRUE(sync_.RefreshSkills(context_));
        EXPECT_EQ(cache_.get("glue")->Body, text);
    }
}

TEST_F(SkillSyncTest, OnlyNewVersionsAreFetchedAndBySeveralBridgesOnlyOnce)
{
    constexpr std::size_t bridges = 10;
    std::vector<skillCache> caches(bridges);
    auto const refreshAll = [&] {
        // The threads are joined when this vector is destroyed at the end of the lambda, so
        // requests and caches are final once refreshAll returns.
        std::vector<std::jthread> running;
        for (auto& cache : caches)
            running.emplace_back([&] { EXPECT_EQ(SkillSync(config_, cache, log_).RefreshSkills(context_), 0u); });
    };
    std::vector<testing::CloudSkill> skills;
    for (std::uint64_t id = 1; id <= 40; ++id) {
        skills.push_back({ .ID = id, .Key = fmt::format("skill {}", id) });
        cloud_.script(fmt::format("/ai-skill/cli/skill/{}", id), { .body = R"({"Body": "old"})" });
    }
    list(skills);
    refreshAll();
    // One fetch for each skill; ten bridges working separately would have made 400.
    EXPECT_EQ(fetched(), 40u);

    // Skill IDs start at 1, so index 6 is skill 7, index 7 is skill 8 and index 8 is skill 9. The
    // pop_back removes skill 40.
    skills[6].Version = 2;
    skills[7].Deleted = true;
    skills[8].Activation = "always_on";
    skills.pop_back();
    list(skills);
    for (int const id : { 7, 9 })
        cloud_.script(fmt::format("/ai-skill/cli/skill/{}", id), { .body = R"({"Body": "new"})" });
    refreshAll();
    // Two more fetches, although three entries changed: skills 7 and 9 have new texts scripted,
    // while skill 8 is now a tombstone.
    EXPECT_EQ(fetched(), 42u);
    for (auto const& cache : caches) {
        EXPECT_EQ(cache.get("skill 7")->Body, "new");
        EXPECT_TRUE(cache.get("skill 8")->Deleted);
        EXPECT_THAT(keys(cache.snapshot().alwaysOn), ElementsAre("skill 9"));
        // Of 40 skills, one was removed, one deleted and one made always on, which leaves 37.
        EXPECT_EQ(cache.snapshot().triggered.size(), 37u);
    }

    // No directory can be made under /dev/null, so the shared copy can't be used. The caches still
    // hold the current versions, and nothing is fetched again.
    config_.change([](Config& config) { config.local_data_dir = "/dev/null"; }).value();
    refreshAll();
    EXPECT_EQ(fetched(), 42u) << "without a shared copy, each bridge has its own";
}

TEST_F(SkillSyncTest, DoesNotWaitForASuspendedBridge)
{
    // Held until the test ends, like the lock of a bridge that stopped in the middle of a refresh.
    auto const suspended = SharedSkills(config_.snapshot()).tryLock().value();
    startLoop();
    // The loop tries for the lock again every 200 ms. After five seconds on the test clock it has
    // given up waiting and refreshes without it.
    EXPECT_EQ(clock_.waitForSleeper(), 200ms);
    EXPECT_EQ(fetched(), 0u);
    clock_.advance(5s);
    cloud_.waitForRequests("/ai-skill/sse", 1);
    // Four and not five, as the tombstone has no text to fetch.
    EXPECT_EQ(fetched(), 4u);
}

TEST_F(SkillSyncTest, TheCopyOfAnotherBridgeServesWhileTheCloudCannotBeReached)
{
    // Leaves the shared copy from which the new caches below are filled.
    ASSERT_TRUE(sync_.RefreshSkills(context_));
    cloud_.script("/ai-skill/cli/manifest", { .status = 503 });
    for (bool const isSameUser : { true, false }) {
        config_.change([&](Config& config) { config.user_id = isSameUser ? 0 : 8; }).value();
        skillCache started;
        // The refresh reports the failed manifest request even when the shared skills have filled
        // the cache. For user 8 the copy belongs to someone else and the cache stays empty.
        EXPECT_FALSE(SkillSync(config_, started, log_).RefreshSkills(context_));
        EXPECT_EQ(started.snapshot().alwaysOn.size(), isSameUser ? 2u : 0u);
    }
}

TEST_F(SkillSyncTest, AFailedManifestRequestLeavesTheCacheUnchanged)
{
    ASSERT_TRUE(sync_.RefreshSkills(context_));
    struct {
        testing::Cloud::Script script;
        char const* message;
    } const cases[] = {
        { { .status = 503, .body = "closed\n" }, "fetch manifest: HTTP 503: closed\n" },
        { { .body = R"([{"ID": "one"}])" }, "decode manifest: " },
        { { .body = "[                    ", .sent = testing::Cloud::Script::Half }, "fetch manifest: " },
    };
    // The prefix tells at which stage the refresh failed. The last body would not decode even if
    // it were complete, so "fetch" shows that the broken transfer is noticed before any decoding.
    for (auto const& [script, message] : cases) {
        cloud_.script("/ai-skill/cli/manifest", script);
        EXPECT_THAT(sync_.RefreshSkills(context_).error().text(), StartsWith(message));
    }
    signIn("");
    EXPECT_EQ(sync_.RefreshSkills(context_).error().text(), "no access token - sign in via the web app");
    EXPECT_EQ(cache_.snapshot().triggered.size(), 2u);
}

TEST_F(SkillSyncTest, RefreshesAfterTheFirstSignIn)
{
    // Has to precede startLoop, so that the loop's first look finds no account. It then sleeps for
    // a minute without sending a request.
    signIn("");
    startLoop();
    EXPECT_EQ(clock_.waitForSleeper(), 60s);
    EXPECT_THAT(cloud_.requests(), IsEmpty());

    signIn(cloud_.token);
    clock_.advance(60s);
    cloud_.waitForRequests("/ai-skill/sse", 1);
    EXPECT_EQ(cache_.snapshot().triggered.size(), 2u);
}

TEST_F(SkillSyncTest, RetriesTheInitialLoadAfterAnExpiredToken)
{
    // Unlike an empty token, this one makes the loop try a refresh, which the cloud turns down.
    // The next try reads the token anew.
    signIn("expired");
    startLoop();
    EXPECT_EQ(clock_.waitForSleeper(), 60s);
    EXPECT_THAT(cache_.snapshot().triggered, IsEmpty());

    signIn(cloud_.token);
    clock_.advance(60s);
    cloud_.waitForRequests("/ai-skill/sse", 1);
    EXPECT_EQ(cache_.snapshot().triggered.size(), 2u);
}

TEST_F(SkillSyncTest, RepeatsARefreshThatLeftSomethingOut)
{
    cloud_.script("/ai-skill/cli/manifest", { .status = 503, .times = 1 });
    startLoop();
    EXPECT_EQ(clock_.waitForSleeper(), 60s);

    cloud_.script("/ai-skill/cli/skill/4", { .status = 403 }); // no retry would help
    // The first manifest request failed, so these rounds wait for the second and the third. Both
    // statuses are worth a retry: the loop sleeps again instead of opening the stream.
    for (std::size_t manifests = 2; int const status : { 500, 429 }) {
        cloud_.script("/ai-skill/cli/skill/3", { .status = status, .times = 1 });
        clock_.advance(60s);
        cloud_.waitForRequests("/ai-skill/cli/manifest", manifests++);
        EXPECT_EQ(clock_.waitForSleeper(), 60s);
        EXPECT_FALSE(cache_.get("glue"));
    }

    clock_.advance(60s);
    cloud_.waitForRequests("/ai-skill/sse", 1);
    EXPECT_TRUE(cache_.get("glue"));
    EXPECT_FALSE(cache_.get("solder"));
    // One failed manifest, two refreshes without glue and one with it. The lasting 403 for solder
    // does not keep the loop from the stream.
    EXPECT_EQ(refreshes(), 4u);

    cloud_.script("/ai-skill/cli/manifest", { .status = 503, .times = 1 });
    cloud_.service.sendToSkillStreams("data: 1\n\n");
    // The event causes the fifth request, which fails. The sixth comes without an advance of the
    // clock, so the loop refreshes once more before it sleeps.
    cloud_.waitForRequests("/ai-skill/cli/manifest", 6);
}

TEST_F(SkillSyncTest, ASignInLoadsTheSkillsAtOnce)
{
    signIn("");
    startLoop();
    EXPECT_EQ(clock_.waitForSleeper(), 60s);
    signIn(cloud_.token);
    // Wakes the loop from its minute's sleep; the clock is not advanced here.
    sync_.onSignedIn();
    cloud_.waitForRequests("/ai-skill/sse", 1);
    EXPECT_EQ(cache_.snapshot().triggered.size(), 2u);

    cloud_.service.sendToSkillStreams("data: 1\n\n");
    cloud_.waitForRequests("/ai-skill/cli/manifest", 2); // so the start of the stream has been read

    // An assistant's bridge learns of it with the next sign of life on the stream.
    signIn("another");
    // A comment line is no event, but it makes the loop look at the account again. It leaves the
    // stream and requests the manifest with the new token.
    cloud_.service.sendToSkillStreams(": still here\n\n");
    EXPECT_EQ(clock_.waitForSleeper(), 60s);
    EXPECT_EQ(cloud_.requests("/ai-skill/cli/manifest").back().headers.get("Authorization"), "Bearer another");
}

TEST_F(SkillSyncTest, RefreshesOnEveryEvent)
{
    startLoop();
    // The field name "data" is split between two sends, and the blank line that completes the
    // event comes with the third. The comment and the event without data after it cause no
    // refresh, so the count is two.
    cloud_.service.sendToSkillStreams("event: skill\nda");
    cloud_.service.sendToSkillStreams("ta: {}\n");
    cloud_.service.sendToSkillStreams("\n: still here\n\nevent: nothing\n\n");
    cloud_.waitForRequests("/ai-skill/cli/manifest", 2);
    cloud_.service.change([](testing::Workspace& workspace) { workspace.skills.pop_back(); });
    // Two complete events bring the count to four. The unfinished one is discarded when the stream
    // ends, and the fifth refresh is the one after the end.
    cloud_.service.sendToSkillStreams("data: 1\n\ndata: 2\n\ndata: unfinished");
    cloud_.waitForRequests("/ai-skill/cli/manifest", 4);

    cloud_.service.endSkillStreams();
    EXPECT_EQ(clock_.waitForSleeper(), 60s);
    EXPECT_EQ(refreshes(), 5u) << "initial, three events, and after the stream ended";
    EXPECT_FALSE(cache_.get("tape"));
    EXPECT_THAT(log_.take(), Contains("skill SSE dropped (EOF) - falling back to poll"));

    clock_.advance(60s);
    EXPECT_EQ(cloud_.waitForRequests("/ai-skill/sse", 2).size(), 2u);
    // Reconnecting does not refresh again, as that was done before the sleep.
    EXPECT_EQ(refreshes(), 5u);
}

TEST_F(SkillSyncTest, RetriesARefusedStreamAfterAMinute)
{
    cloud_.script("/ai-skill/sse", { .status = 401, .body = "who?", .times = 1 });
    startLoop();
    EXPECT_EQ(clock_.waitForSleeper(), 60s);
    EXPECT_THAT(log_.take(),
        ElementsAre("skills refreshed: 5 entries", "skill SSE dropped (sse HTTP 401: who?) - falling back to poll",
            "skills refreshed: 5 entries"));
    clock_.advance(60s);
    EXPECT_EQ(cloud_.waitForRequests("/ai-skill/sse", 2).size(), 2u);
}

TEST_F(SkillSyncTest, DropsAStreamWithAnOverlongLine)
{
    startLoop();
    // Each chunk has 307,200 bytes and no line break, so the four form a single line of 1,228,800
    // bytes.
    std::string const chunk(300 << 10, 'x');
    for (int i = 0; i < 4; ++i)
        cloud_.service.sendToSkillStreams(chunk);
    EXPECT_EQ(clock_.waitForSleeper(), 60s);
    EXPECT_THAT(log_.take(), Contains(StartsWith("skill SSE dropped (a line of the event stream is longer than")));
}

TEST_F(SkillSyncTest, WaitingForTheFirstRefreshTimesOut)
{
    // The cloud never answers, which keeps the first refresh pending.
    cloud_.script("/ai-skill/cli/manifest", { .sent = testing::Cloud::Script::Nothing });
    startLoop();
    // Measured in real time, because nothing advances the test clock while awaitAlwaysOn blocks.
    auto const start = SteadyClock::now();
    sync_.awaitAlwaysOn(context_, 20ms);
    EXPECT_GE(SteadyClock::now() - start, 20ms);
    signIn("");
    // Has to return at once while signed out; otherwise the test would hang for an hour.
    sync_.awaitAlwaysOn(context_, 1h);
}

} // namespace
} // namespace zelvik::skills
