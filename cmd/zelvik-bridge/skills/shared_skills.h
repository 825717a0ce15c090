// A copy of the organisation's skills in the data folder. All bridges of this computer use it, so that only one of them
// fetches a new version, and an assistant has its instructions at once.
#pragma once

#include "cloud/cloud_client.h"
#include "platform/files.h"
#include "skills/skill_cache.h"

namespace zelvik::skills {

class SharedSkills {
public:
    explicit SharedSkills(Config const&);

    // Empty if there is no copy of the account's skills.
    skillCache::ByKey read() const;
    Result<> save(skillCache::ByKey const&) const;

    // Hold this while fetching skills, and read the copy again under it. Fails with Cause::AlreadyExists while another
    // bridge holds it.
    Result<FileLock> tryLock() const;

private:
    Path const path_;
    cloud::CloudAccount const account_;
};

} // namespace zelvik::skills
