// Opens a user's sealed subscription credential and puts it where the coding tool expects its sign-in.
#pragma once

#include "lib/sealedbox/sealedbox.h"
#include "platform/temporary_path.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik::launch {

// Keep this alive while the tool runs. The destructor wipes the credential and removes its files.
class SubscriptionEnvironment {
public:
    SubscriptionEnvironment() = default;
    explicit SubscriptionEnvironment(std::string entry, std::optional<TemporaryPath> privateFolder = {});
    SubscriptionEnvironment(SubscriptionEnvironment&&) = default;
    ~SubscriptionEnvironment();

    // "NAME=value", for the tool's environment. None without a credential: the tool then uses its own sign-in.
    std::vector<std::string> const& entries() const { return entries_; }

private:
    std::vector<std::string> entries_;
    std::optional<TemporaryPath> privateFolder_;
};

inline constexpr std::string_view subscriptionFolderPrefix = "zelvik-personal-subscription-";

// The tool is "claude", "codex" or "opencode"; the credential is standard base64, or blank if there is none. Errors are
// safe to show to the user and never contain the credential.
Result<SubscriptionEnvironment> prepareSubscriptionEnvironment(
    std::string_view tool, std::string_view credentialType, std::string_view sealedCredential, Keypair const* sealKey);

} // namespace zelvik::launch
