/*
 * Checks which skills reach a prompt, in which order and with which errors, against a test cloud
 * that holds skills 1 to 15. The first tests resolve a profile's references together with extra
 * skills through lifecycleProfileSkills. The last two go through gateSkillFetcher instead, first
 * without snapshots, so that the cloud's skills count, and then with the snapshots of an approved
 * build.
 */
#include "completions/profile_skills.h"

#include "base/crypto.h"
#include "base/text.h"
#include "completions/test_completions.h"

namespace zelvik::completions {
namespace {

using runs::lifecycleProfileSkillReference;
using ::testing::ElementsAre;
using testing::errorText;
using ::testing::SizeIs;

// Makes a body with an exact number of lines: the line breaks stand between the texts, so lines(3)
// is "x\nx\nx".
std::string lines(int count)
{
    return text::join(std::vector<std::string>(count, "x"), "\n");
}

lifecycleProfileSkillReference snapshot(std::uint64_t id, std::string body)
{
    // The hash must be taken before the body is moved into the reference. Its mixed case shows
    // that the comparison ignores case.
    auto const hash = text::replaceAll(crypto::sha256Hex(body), "a", "A"); // in any case
    return { .AISkillID = id, .Version = 1, .Name = "S", .Body = std::move(body), .ContentHash = hash };
}

struct ProfileSkills : testing::TestCompletions {
    ProfileSkills()
    {
        // Skill 7, for example, has the key "s07", the body "Do s07" and version 4. Tests that pin
        // a version or compare bodies rely on this pattern.
        cloud.service.change([](testing::Workspace& workspace) {
            for (std::uint64_t id = 1; id <= 15; ++id) {
                auto const name = fmt::format("s{:02}", id);
                workspace.skills.push_back({ .ID = id, .Key = name, .Body = "Do " + name, .Version = 4 });
            }
            // Index 1 holds the skill with id 2, the one that is expected when no ids are named.
            workspace.skills[1].Activation = "always_on";
        });
    }

    using References = std::vector<lifecycleProfileSkillReference>;
    Result<std::vector<Skill>> resolve(References references, std::vector<Skill> const& extra = {})
    {
        return lifecycleProfileSkills(context, completions.skills, std::move(references), extra);
    }

    static std::vector<std::uint64_t> ids(std::vector<Skill> const& skills)
    {
        std::vector<std::uint64_t> all;
        std::ranges::transform(skills, std::back_inserter(all), &Skill::ID);
        return all;
    }

    Context const context = Context::background();
};

TEST_F(ProfileSkills, ComeInTheirOrderFromSnapshotsAndTheCache)
{
    // Skill 3 is listed first but has the later position, so the snapshot 20 comes before it. The
    // extra skill 20 is dropped as a repetition, while both skills without an id stay.
    auto const skills = resolve({ { .AISkillID = 3, .PinnedVersion = 4, .Position = 2 }, snapshot(20, "Own") },
        { { .ID = 20, .Body = "Repeated" }, { .Body = "Nameless" }, { .Body = "Nameless" } });
    ASSERT_EQ(errorText(skills), "");
    EXPECT_THAT(ids(*skills), ElementsAre(20, 3, 0, 0));
    EXPECT_EQ(skills->at(0).Body, "Own");
    EXPECT_EQ(skills->at(1), (Skill { 3, "s03", "Do s03", 4 }));
}

TEST_F(ProfileSkills, FailIfOneIsMissingOrWrong)
{
    // Starts from a valid snapshot and spoils one thing, so that the error can have no other
    // cause.
    auto const changed = [](auto change) {
        auto reference = snapshot(20, "Own");
        change(reference);
        return References { reference };
    };
    // The cloud has all 13 skills, but a fetch stops at 12, so the last reference finds nothing.
    References thirteen;
    for (std::uint64_t id = 1; id <= 13; ++id)
        thirteen.push_back({ .AISkillID = id });
    struct Case {
        References references;
        char const* error;
    };
    // The errors come from different steps: the snapshot check, the lookup among the fetched
    // skills, the fetcher itself for the unknown id 30, and the final validation for the body of
    // 81 lines.
    Case const cases[] = {
        { changed([](auto& reference) { reference.ContentHash.clear(); }), "profile skill 20 snapshot is invalid" },
        { changed([](auto& reference) { reference.Version = 0; }), "profile skill 20 snapshot is invalid" },
        { changed([](auto& reference) { reference.Body += "!"; }), "profile skill 20 snapshot is invalid" },
        { { { .AISkillID = 3, .PinnedVersion = 3 } },
            "profile skill 3 pinned version 3 is unavailable in the desktop skill cache (current version 4)" },
        { { {} }, "profile skill 0 is unavailable" },
        { { { .AISkillID = 30 } }, "configured review skill 30 is unavailable" },
        { thirteen, "profile skill 13 is unavailable" },
        { { snapshot(20, lines(81)) }, "required profile skill 20 exceeds the per-skill lifecycle prompt budget" },
    };
    for (auto const& [references, error] : cases)
        EXPECT_EQ(errorText(resolve(references)), error);
}

TEST_F(ProfileSkills, LeaveOutExtraSkillsFromTheFirstThatDoesNotFit)
{
    References const long4 { snapshot(20, lines(70)), snapshot(21, lines(70)), snapshot(22, lines(70)),
        snapshot(23, lines(70)) }; // 287 lines
    // Skill 1 still fits and skill 2 with its 20 lines doesn't. Skill 3 is as short as skill 1 but
    // is no longer tried.
    EXPECT_THAT(ids(resolve(long4, { { 1, "", "Short" }, { 2, "", lines(20) }, { 3, "", "Short" } }).value()),
        ElementsAre(20, 21, 22, 23, 1));

    // The three skills share an id and are far too long, yet they come back unchanged, because
    // without references neither the repetition check nor the line limits apply.
    std::vector<Skill> const unlimited(3, { 1, "", lines(400) });
    EXPECT_EQ(resolve({}, unlimited).value(), unlimited) << "without a profile's skills, the prompt cuts them";
}

TEST_F(ProfileSkills, OfTheOrganisationAreThoseAlwaysOnOrNamed)
{
    auto const fetch = [&](std::vector<std::uint64_t> named) {
        return fetchOrgSkills(context, completions.skills.gateSkillFetcher(std::move(named), std::nullopt));
    };
    EXPECT_THAT(ids(fetch({}).value()), ElementsAre(2));
    // Named skills come in the order of the ids, and the one that is always on gets no special
    // place.
    EXPECT_THAT(ids(fetch({ 5, 2 }).value()), ElementsAre(5, 2));
    // Two ids are missing, and the error names the first.
    EXPECT_EQ(errorText(fetch({ 5, 30, 31 })), "configured review skill 30 is unavailable");
    EXPECT_THAT(fetch({ 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13 }).value(), SizeIs(12));

    // Without an access token, named skills are an error, but the ones that are always on are just
    // an empty list.
    ASSERT_TRUE(config.change([](Config& values) { values.access_token.clear(); }));
    EXPECT_EQ(errorText(fetch({ 5 })), "configured review skills require an authenticated skill session");
    EXPECT_TRUE(fetch({}).value().empty());
}

TEST_F(ProfileSkills, OfAnApprovedBuildAreItsSnapshotsOnly)
{
    // Two snapshots share id 5, and the one with version 2 is expected. The snapshot of skill 6
    // has no body and is reported as unavailable.
    std::vector<runs::Instruction> const snapshots { { 5, "Old", "Old", 0 }, { 5, "Five", "Do 5", 2 }, { 6, "Six" } };
    auto const fetch = [&](std::vector<std::uint64_t> named, std::optional<std::vector<runs::Instruction>> approved) {
        return fetchOrgSkills(context, completions.skills.gateSkillFetcher(std::move(named), std::move(approved)));
    };
    EXPECT_EQ(fetch({ 5 }, snapshots).value(), (std::vector<Skill> { { 5, "Five", "Do 5", 2 } }));
    EXPECT_EQ(errorText(fetch({ 5, 6 }, snapshots)), "approved gate skill 6 is unavailable");
    // An empty list is not the same as no list: it approves nothing, so even skill 2, which is
    // always on, is left out.
    std::vector<runs::Instruction> const none;
    EXPECT_EQ(errorText(fetch({ 2 }, none)), "approved gate skill 2 is unavailable") << "though the cloud has it";
    EXPECT_TRUE(fetch({}, none).value().empty());
}

} // namespace
} // namespace zelvik::completions
