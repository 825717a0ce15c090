// Access to the repository of a project in the cloud.
#pragma once

#include "core/config_file.h"

namespace zelvik::sandbox {

struct RepoToken {
    std::string Token; // valid for a short time; never store it
    std::string RepoURL;

    static constexpr auto fields
        = json::fields(json::field("Token", &RepoToken::Token), json::field("RepoURL", &RepoToken::RepoURL));
};

// One of the two ids may be 0.
Result<RepoToken> fetchRepoToken(Context const&, Config const&, std::uint64_t projectID, std::uint64_t connectorID);

} // namespace zelvik::sandbox
