// Checks for, downloads, verifies and installs releases of the shell.
#pragma once

#include "base/clock.h"
#include "common/service_addresses.h"
#include "lib/update/minisign.h"
#include "net/http_client.h"

#include <optional>

namespace zelvik {

// The response of the update endpoint.
struct Release {
    std::string version;
    std::string notes;
    std::string url;       // of the package: an executable that installs and starts the release
    std::string signature; // the text of the package's minisign file

    static constexpr auto fields
        = json::fields(json::field("version", &Release::version), json::optional("notes", &Release::notes),
            json::field("url", &Release::url), json::field("signature", &Release::signature));
};

class Updater {
public:
    explicit Updater(
        http::Fetch fetch = http::send, Clock& clock = systemClock(), std::string_view public_key = UPDATE_PUBLIC_KEY);

    // Returns nullopt if there is no newer release.
    Result<std::optional<Release>> check(Context const&) const;

    // The callback gets the bytes received and the Content-Length, if there is one. A stalled download fails.
    using OnProgress = std::function<void(std::size_t received, std::string const& content_length)>;
    Result<std::string> download(Context const&, Release const&, OnProgress const&) const;

    // Verifies the signature, then starts the package as a detached process.
    Result<> install(Release const&, std::string_view package) const;

private:
    http::Fetch const fetch_;
    Clock& clock_;
    Result<MinisignKey> const key_;
};

} // namespace zelvik
