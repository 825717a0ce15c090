#include "providers/attachments.h"

#include "base/crypto.h"
#include "base/number.h"
#include "base/text.h"
#include "cloud/cloud_client.h"
#include "lib/web/media_type.h"
#include "lib/web/url.h"
#include "lib/web/web_guard.h"

namespace zelvik::providers {

using airuntimeprotocol::AttachmentRef;

namespace {

constexpr auto requestTimeout = std::chrono::seconds(60);
constexpr std::size_t maxMetadataSize = 1 << 20;
constexpr std::size_t maxFileSize = 32 << 20;

struct managedFileURLResponse {
    std::uint64_t ID = 0;
    std::string Name;
    std::string ContentType;
    std::string URL;

    static constexpr auto fields = json::fields(json::field("ID", &managedFileURLResponse::ID),
        json::field("Name", &managedFileURLResponse::Name),
        json::field("ContentType", &managedFileURLResponse::ContentType),
        json::field("URL", &managedFileURLResponse::URL));
};

// A redirect counts as a refusal: only the checked address may be contacted.
Result<http::ClientResponse> fetch(Context const& context, http::ClientRequest request, std::size_t bodyLimit)
{
    request.timeout = requestTimeout;
    request.redirects = 0;
    request.bodyLimit = bodyLimit;
    request.truncateAtLimit = true;
    return http::send(context, request);
}

Result<managedFileURLResponse> fetchMetadata(
    Context const& context, cloud::CloudAccount const& account, std::uint64_t fileId)
{
    auto const response = fetch(context, account.request("GET", fmt::format("/file/{}/url", fileId)), maxMetadataSize);
    if (!response)
        return fail("attachment metadata is unavailable");
    if (response->status != 200)
        return fail("attachment metadata was rejected");
    auto metadata = json::decodeFirst<managedFileURLResponse>(response->body);
    if (!metadata || metadata->ID != fileId || text::isBlank(metadata->URL))
        return fail("attachment metadata is invalid");
    metadata->ContentType = text::trim(metadata->ContentType);
    return metadata;
}

Result<std::string> download(Context const& context, std::string const& url)
{
    auto response = fetch(context, { .url = url }, maxFileSize);
    if (!response)
        return fail("attachment download failed");
    if (response->status != 200)
        return fail("attachment download was rejected");
    if (response->body.empty() || response->truncated)
        return fail("attachment exceeds the supported size");
    return std::move(response->body);
}

bool matchesKind(std::string_view kind, std::string_view mediaType)
{
    auto const type = text::toLower(mediaType);
    if (kind == "image")
        return type.starts_with("image/");
    return kind != "pdf" || type == "application/pdf";
}

std::string_view managedAttachmentExtension(std::string_view mediaType)
{
    static constexpr std::pair<std::string_view, std::string_view> extensions[] = {
        { "image/png", ".png" },
        { "image/jpeg", ".jpg" },
        { "image/gif", ".gif" },
        { "image/webp", ".webp" },
        { "application/pdf", ".pdf" },
    };
    for (auto const& [type, extension] : extensions) {
        if (text::equalsIgnoringCase(type, mediaType))
            return extension;
    }
    return ".bin";
}

} // namespace

Result<std::uint64_t> managedAttachmentFileID(std::string_view referenceId)
{
    referenceId = text::trim(referenceId);
    for (std::string_view const prefix : { "file:", "file-", "asset:" }) {
        if (referenceId.starts_with(prefix))
            referenceId.remove_prefix(prefix.size());
    }
    auto const id = text::toNumber<std::uint64_t>(referenceId).value_or(0);
    if (id == 0)
        return fail("attachment reference is invalid");
    return id;
}

Result<> validateManagedAttachmentURL(std::string const& url, std::string const& apiBase)
{
    auto const address = URL::parse(url);
    if (!address || address->host.empty() || address->hasUser)
        return fail("attachment URL is invalid");
    if (address->scheme == "https")
        return {};
    auto const cloud = URL::parse(apiBase);
    bool const isDevelopmentCloud = address->scheme == "http" && cloud
        && text::equalsIgnoringCase(address->host, cloud->host) && isLoopbackHost(address->host);
    return isDevelopmentCloud ? Result<>() : fail("attachment URL must use HTTPS");
}

Result<managedAttachmentLoader::File> managedAttachmentLoader::load(
    Context const& context, AttachmentRef const& reference) const
{
    auto const fileId = TRY(managedAttachmentFileID(reference.ID));
    auto config = config_.snapshot();
    config.api_base = text::trim(config.api_base);
    config.access_token = text::trim(config.access_token);
    cloud::CloudAccount const account(config);
    if (account.base.empty() || account.token.empty())
        return fail("sign in to Zelvik before using cloud attachments");

    auto const metadata = TRY(fetchMetadata(context, account, fileId));
    if (!reference.ContentType.empty() && !text::equalsIgnoringCase(reference.ContentType, metadata.ContentType))
        return fail("attachment metadata changed");
    TRY(validateManagedAttachmentURL(metadata.URL, account.base));

    File file { .bytes = TRY(download(context, metadata.URL)) };
    file.mediaType = metadata.ContentType.empty() ? sniffMediaType(file.bytes) : metadata.ContentType;
    if (!matchesKind(reference.Kind, file.mediaType))
        return fail("attachment content type is invalid");

    if (!makeFolder(stagingFolder_, Access::Private))
        return fail("attachment staging directory is unavailable");
    file.path = stagingFolder_
        / (crypto::sha256Hex(fmt::format("{}:{}", fileId, file.mediaType))
            + std::string(managedAttachmentExtension(file.mediaType)));
    if (!replaceFile(file.path, file.bytes, Access::Private))
        return fail("attachment could not be staged");
    return file;
}

} // namespace zelvik::providers
