/*
 * Tests the search for installed skills against lock files written to a temporary home, along with
 * the folder lookup and the address normalization. The fixture creates one skill file, entry()
 * describes it with its true hash, and lock() wraps that entry in a lock file. Each test changes
 * one part and looks at what installed() returns.
 */
#include "skills/companion_skills.h"

#include "base/crypto.h"
#include "testing/environment_variable.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>

namespace zelvik::skills {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Pair;

class CompanionSkills : public ::testing::Test {
protected:
    CompanionSkills() { write(file_, "how to glue"); }

    void write(Path const& path, std::string_view text)
    {
        // ASSERT_TRUE needs a function that returns void, so the constructor leaves the writing to
        // this helper.
        ASSERT_TRUE(makeFolder(path.parent_path(), Access::Private));
        ASSERT_TRUE(replaceFile(path, text, Access::Private));
    }

    // A lock entry; `changes` overrides some of its members.
    std::string entry(std::string const& changes = "") const
    {
        // The overrides are appended after the regular members, so a changed member occurs twice
        // in the JSON and the tests rely on the later one winning. They are passed as an argument,
        // so their braces need no doubling.
        return fmt::format(R"({{"key": "glue", "source_origin": "https://wiki.example/api", "source_tenant_id": 9,)"
                           R"("source_skill_id": 3, "source_revision": 2, "source_content_hash": "abc",)"
                           R"("target_paths": ["{0}"], "target_hashes": {{"{0}": "{1}"}}{2}}})",
            file_.string(), crypto::sha256Hex("how to glue"), changes);
    }
    static std::string lock(std::string const& skill, char const* address = "https://wiki.example/", int tenant = 9)
    {
        // The skill is listed under "paste" while its entry has the key "glue", which shows which
        // of the two names a result uses.
        return fmt::format(
            R"({{"wiki_url": "{}", "tenant_id": {}, "skills": {{"paste": {}}}}})", address, tenant, skill);
    }

    std::map<std::string, cliManagedSkill> installed() const
    {
        // The address is spelled differently from those in lock() and entry(), so each lookup
        // depends on normalization too.
        return cliManagedSkills(home_.path(), "https://wiki.example/api/", 9);
    }

    // Must be declared before file_, whose path is built from it.
    testing::TemporaryHome home_;
    Path const file_ = home_ / "tool/skills/glue.md";
};

TEST_F(CompanionSkills, AreIgnoredOnceTheirFilesAreModified)
{
    write(home_ / "one/sync.lock", lock(entry()));
    cliManagedSkill const glue { 2, 3, "abc" };
    EXPECT_THAT(installed(), ElementsAre(Pair("glue", glue)));
    write(file_, "how I glue");
    EXPECT_THAT(installed(), IsEmpty());
}

TEST_F(CompanionSkills, TheHighestRevisionWins)
{
    write(home_ / "a/sync.lock", lock(entry(R"(, "source_revision": 5, "source_skill_id": 1)")));
    write(home_ / "b/sync.lock", lock(entry(R"(, "source_revision": 5, "source_skill_id": 2)")));
    // Folders a and b tie at revision 5 and a comes first, so skill 1 is expected. Folder c has
    // only revision 2, d holds broken JSON, and the lock with revision 6 lies outside any
    // subfolder, so it isn't read.
    write(home_ / "c/sync.lock", lock(entry()));
    write(home_ / "d/sync.lock", "{");
    write(home_ / "sync.lock", lock(entry(R"(, "source_revision": 6)")));
    EXPECT_THAT(installed(), ElementsAre(Pair("glue", cliManagedSkill { 5, 1, "abc" })));
}

TEST_F(CompanionSkills, ForeignAndIncompleteEntriesAreIgnored)
{
    // Each text spoils an otherwise valid lock in one respect and overwrites the previous one.
    for (auto const& text : {
             lock(entry(), "https://other.example"),
             lock(entry(), "https://wiki.example", 8),
             lock(entry(R"(, "source_tenant_id": 8)")),
             lock(entry(R"(, "source_origin": "https://other.example")")),
             lock(entry(R"(, "source_skill_id": 0)")),
             lock(entry(R"(, "source_revision": 0)")),
             lock(entry(R"(, "source_content_hash": "")")),
             lock(entry(R"(, "target_paths": [])")),
             lock(entry(R"(, "target_hashes": {}, "target_paths": ["/nowhere"])")),
         }) {
        write(home_ / "one/sync.lock", text);
        EXPECT_THAT(installed(), IsEmpty()) << text;
    }
    write(home_ / "one/sync.lock", lock(entry(R"(, "key": "")")));
    EXPECT_EQ(installed().count("paste"), 1u) << "the name is the default key";
    // The lock on disk is valid at this point, so the empty result comes from tenant 0 alone.
    EXPECT_THAT(cliManagedSkills(home_.path(), "https://wiki.example", 0), IsEmpty());
}

TEST_F(CompanionSkills, FolderFollowsXdgConfigHome)
{
    testing::EnvironmentVariable const home("HOME", "/home/ada");
    // An empty variable counts as unset, so the folder falls back to HOME.
    testing::EnvironmentVariable const unset("XDG_CONFIG_HOME", "");
    EXPECT_EQ(companionFolder(), "/home/ada/.config/zelvik");
    testing::EnvironmentVariable const set("XDG_CONFIG_HOME", "/settings");
    EXPECT_EQ(companionFolder(), "/settings/zelvik");
}

TEST(SkillOrigin, NormalizesEquivalentAddresses)
{
    for (auto const* address : { "https://a.example", " https://a.example/api// ", "https://a.example/api" })
        EXPECT_EQ(canonicalSkillOrigin(address), "https://a.example") << address;
    // Upper case is kept, and "/api" is removed only at the very end.
    EXPECT_EQ(canonicalSkillOrigin("https://A.example/api/v2"), "https://A.example/api/v2");
}

} // namespace
} // namespace zelvik::skills
