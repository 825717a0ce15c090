// Gets releases of the shell from the service: which is the newest, and its package, verified and started.
#pragma once

#include "base/clock.h"
#include "common/service_addresses.h"
#include "lib/update/minisign.h"
#include "net/http_client.h"

#include <optional>

namespace zelvik {

// As the service publishes it.
struct Release {
    std::string version;
    std::string notes;
    std::string url;       // of the package: one program, which installs the release and starts it
    std::string signature; // the text of the package's minisign file

    static constexpr auto fields
        = json::fields(json::field("version", &Release::version), json::optional("notes", &Release::notes),
            json::field("url", &Release::url), json::field("signature", &Release::signature));
};

class Updater {
public:
    using Fetch = std::function<Result<http::ClientResponse>(Context const&, http::ClientRequest const&)>;

    explicit Updater(
        Fetch fetch = http::send, Clock& clock = systemClock(), std::string_view public_key = UPDATE_PUBLIC_KEY);

    // Nothing when the running version is the newest.
    Result<std::optional<Release>> check(Context const&) const;

    // The listener gets how much has come, and how much will when the service has said so. A download that stands still
    // is given up.
    using OnProgress = std::function<void(std::size_t received, std::string const& announced)>;
    Result<std::string> download(Context const&, Release const&, OnProgress const&) const;

    // Starts the package, which then works on by itself, if the release's signature is good.
    Result<> install(Release const&, std::string_view package) const;

private:
    Fetch const fetch_;
    Clock& clock_;
    Result<MinisignKey> const key_;
};

} // namespace zelvik
