/*
 * Downloads the JSON catalogue of models and decodes it into a Manifest, turning every failure
 * into an error that names the step. An explicit URL is used first, then the address of the host
 * built into the program; a build whose host ends in .example uses the starter list.
 */
#include "llmserver/manifest.h"

#include "lib/bridgeprotocol/service_hosts.h"
#include "net/http_client.h"

namespace zelvik::llmserver {

namespace {

constexpr char defaultManifestURL[] = "https://" ZELVIK_WEB_HOST "/local-models/manifest.json";
constexpr bool buildNamesAService = !std::string_view(ZELVIK_WEB_HOST).ends_with(".example");

Result<Manifest> fetch(Context const& context, std::string const& url)
{
    bool hasHeaders = false;
    // A body over 1 MiB is cut instead of refused, so an oversized catalogue surfaces as a "parse
    // manifest" error.
    auto const response = http::send(context,
        { .url = url,
            .timeout = std::chrono::seconds(15),
            .bodyLimit = 1 << 20,
            .truncateAtLimit = true,
            .onHeaders = [&](http::ClientResponse const&) { hasHeaders = true; } });
    // The flag separates a server that was never reached from one that broke off after its
    // headers, since both arrive here as the same failed result.
    if (!response)
        return fail(response.error().within(hasHeaders ? "read body" : "fetch " + url));
    if (response->status < 200 || response->status > 299)
        return fail("manifest {}: status {}", url, response->status);

    auto manifest = TRY(within("parse manifest", json::decode<Manifest>(response->body)));
    // Decoding accepts a document without a version and leaves the default 0, so 0 has to count as
    // missing.
    if (manifest.version == 0)
        return fail("manifest missing version field");
    return manifest;
}

} // namespace

Result<Manifest> FetchManifest(Context const& context, std::string const& url)
{
    if (!url.empty())
        return fetch(context, url);
    if (buildNamesAService)
        return fetch(context, defaultManifestURL);
    return starterManifest();
}

} // namespace zelvik::llmserver
