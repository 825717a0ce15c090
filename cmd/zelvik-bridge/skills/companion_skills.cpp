/*
 * Works out which skills the companion tool has installed and left unmodified. It reads the lock
 * file in each subfolder of the tool's folder, drops locks and entries of another address or
 * tenant, and hashes the installed files against the recorded hashes. Of several valid entries for
 * one key, the highest revision is kept. Unreadable or malformed locks are skipped without an
 * error.
 */
#include "skills/companion_skills.h"

#include "base/crypto.h"
#include "base/json.h"
#include "base/text.h"
#include "platform/system.h"

#include <algorithm>

namespace zelvik::skills {

namespace {

struct cliLockEntry {
    std::string key;
    std::string source_origin;
    std::uint64_t source_tenant_id = 0;
    std::uint64_t source_skill_id = 0;
    std::int64_t source_revision = 0;
    std::string source_content_hash;
    std::vector<std::string> target_paths;
    std::map<std::string, std::string> target_hashes;

    static constexpr auto fields = json::fields(json::field("key", &cliLockEntry::key),
        json::field("source_origin", &cliLockEntry::source_origin),
        json::field("source_tenant_id", &cliLockEntry::source_tenant_id),
        json::field("source_skill_id", &cliLockEntry::source_skill_id),
        json::field("source_revision", &cliLockEntry::source_revision),
        json::field("source_content_hash", &cliLockEntry::source_content_hash),
        json::field("target_paths", &cliLockEntry::target_paths),
        json::field("target_hashes", &cliLockEntry::target_hashes));
};

struct cliLockfile {
    std::string wiki_url;
    std::uint64_t tenant_id = 0;
    std::map<std::string, cliLockEntry> skills;

    static constexpr auto fields = json::fields(json::field("wiki_url", &cliLockfile::wiki_url),
        json::field("tenant_id", &cliLockfile::tenant_id), json::field("skills", &cliLockfile::skills));
};

bool cliTargetsMatch(cliLockEntry const& entry)
{
    // Without this test an entry with no paths would pass, since all_of is true for an empty list.
    if (entry.target_paths.empty() || entry.target_hashes.empty())
        return false;
    return std::ranges::all_of(entry.target_paths, [&](std::string const& path) {
        auto const expected = entry.target_hashes.find(path);
        if (expected == entry.target_hashes.end() || expected->second.empty())
            return false;
        auto const content = readFile(path);
        return content && crypto::sha256Hex(*content) == expected->second;
    });
}

} // namespace

std::string canonicalSkillOrigin(std::string_view address)
{
    address = text::trimRight(text::trim(address), "/");
    if (address.ends_with("/api"))
        address.remove_suffix(4);
    return std::string(address);
}

Path companionFolder()
{
    if (auto const root = environment("XDG_CONFIG_HOME"); !root.empty())
        return Path(root) / "zelvik";
    auto const home = homeFolder();
    return home ? *home / ".config" / "zelvik" : Path();
}

std::map<std::string, cliManagedSkill> cliManagedSkills(Path const& folder, std::string_view base, std::uint64_t tenant)
{
    std::map<std::string, cliManagedSkill> installed;
    if (folder.empty() || tenant == 0)
        return installed;

    std::vector<Path> subfolders;
    std::error_code error;
    // The error_code overloads don't throw. A missing folder gives an empty list, and an error
    // midway keeps the subfolders found so far.
    for (std::filesystem::directory_iterator subfolder(folder, error), end; !error && subfolder != end;
         subfolder.increment(error))
        subfolders.push_back(subfolder->path());
    // Directory order is unspecified. Sorting makes the choice between equal revisions repeatable.
    std::ranges::sort(subfolders);

    auto const origin = canonicalSkillOrigin(base);
    for (auto const& subfolder : subfolders) {
        auto const text = readFile(subfolder / "sync.lock");
        auto const lock = text ? json::decode<cliLockfile>(*text) : Result<cliLockfile>(fail(text.error()));
        if (!lock || lock->tenant_id != tenant || canonicalSkillOrigin(lock->wiki_url) != origin)
            continue;
        for (auto const& [name, entry] : lock->skills) {
            if (entry.source_tenant_id != tenant || canonicalSkillOrigin(entry.source_origin) != origin
                || entry.source_skill_id == 0 || entry.source_revision == 0 || entry.source_content_hash.empty())
                continue;
            auto const& key = entry.key.empty() ? name : entry.key;
            auto const known = installed.find(key);
            // An equal revision doesn't replace a known one, so the first subfolder in sorted
            // order wins a tie. This test also comes before the file check, which saves hashing
            // files that could not change the result.
            if (known != installed.end() && known->second.Version >= entry.source_revision)
                continue;
            // An entry with modified files is passed over, and an older intact revision found
            // elsewhere remains.
            if (cliTargetsMatch(entry))
                installed[key] = { entry.source_revision, entry.source_skill_id, entry.source_content_hash };
        }
    }
    return installed;
}

} // namespace zelvik::skills
