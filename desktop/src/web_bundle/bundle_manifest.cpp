#include "web_bundle/bundle_manifest.h"

#include "base/percent.h"
#include "base/text.h"
#include "common/semantic_version.h"
#include "common/service_addresses.h"
#include "net/curl_address.h"
#include "net/http_client.h"
#include "web_bundle/relative_name.h"

#include <algorithm>
#include <set>

namespace zelvik {
namespace {

template <class Record>
constexpr std::string_view record_name;
template <>
constexpr std::string_view record_name<BundleManifest> = "struct BundleManifest";
template <>
constexpr std::string_view record_name<BundleRequirements> = "struct BundleRequirements";

class ManifestReader {
public:
    explicit ManifestReader(std::string_view json)
        : reader_(json)
    {
    }

    Result<BundleManifest> read()
    {
        BundleManifest manifest;
        read(manifest);
        TRY(reader_.finish());
        if (!missing_.empty())
            return fail("missing key {}", text::quote(missing_));
        return manifest;
    }

private:
    void read(std::string& value) { value = reader_.readText(); }
    void read(std::uint64_t& value) { value = reader_.readUnsignedInteger(); }
    void read(std::uint32_t& value)
    {
        auto const number = reader_.readUnsignedInteger();
        if (!std::in_range<std::uint32_t>(number))
            reader_.fail("the number is too large");
        value = static_cast<std::uint32_t>(number);
    }
    void read(std::vector<std::string>& list)
    {
        for (reader_.enter('['); reader_.more(']');)
            read(list.emplace_back());
    }

    template <json::IsRecord Record>
    void read(Record& record)
    {
        if (reader_.next() != json::Reader::Kind::Map)
            return reader_.fail(fmt::format("expected {}", record_name<Record>));
        std::set<std::string, std::less<>> seen;
        for (reader_.enter('{'); reader_.more('}');) {
            auto const key = reader_.readKey();
            auto const matches = [&](auto const& field) {
                if (field.key != key)
                    return false;
                if (!seen.insert(key).second)
                    reader_.fail("the key occurs twice");
                read(record.*field.member);
                return true;
            };
            if (!Record::fields([&](auto const&... field) { return (matches(field) || ...); }))
                reader_.skipValue();
        }
        auto const require = [&](auto const& field) {
            constexpr bool is_list = requires
            {
                (record.*field.member).emplace_back();
            };
            if (!is_list && !seen.contains(field.key) && missing_.empty())
                missing_ = field.key;
        };
        Record::fields([&](auto const&... field) { (require(field), ...); });
    }

    json::Reader reader_;
    std::string_view missing_; // the first missing required key
};

// The version is used as a folder name next to the marker files, so it must not collide with them.
bool is_safe_cache_identifier(std::string_view version)
{
    constexpr std::string_view reserved[] = { "", ".", "..", "active", "active.tmp", "previous", "previous.tmp" };
    constexpr std::string_view characters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789._-";
    return version.find_first_not_of(characters) == std::string_view::npos
        && std::ranges::find(reserved, text::toLower(version)) == std::end(reserved);
}

Result<> check_bundle_url(std::string const& url)
{
    http::CurlAddress address(*TRY(http::loadCurl()));
    auto const read = address.resolve(url); // also fails for schemes other than http(s)
    if (!read && read.error().is(Cause::Syntax))
        return within("bundle URL", read);

    auto const outside = fail("bundle URL is outside the trusted v2 channel");
    if (!read || !address.origin().starts_with(fmt::format("https://{}:", TRUSTED_BUNDLE_HOST)))
        return outside;
    auto path = address.text();
    path.erase(0, path.find('/', std::string_view("https://").size()));
    if (!path.starts_with(TRUSTED_BUNDLE_PATH))
        return outside;
    // Literal ".." segments are already resolved, but a server might also resolve encoded ones.
    auto const below = path.substr(TRUSTED_BUNDLE_PATH.size(), path.find('?') - TRUSTED_BUNDLE_PATH.size());
    if (!normalize_name("./" + text::percentDecode(below)))
        return outside;
    return {};
}

Result<> check_shell_version(std::string const& minimum, std::string_view shell_version)
{
    auto const shell = TRY(
        within(fmt::format("invalid desktop shell version {}", shell_version), SemanticVersion::parse(shell_version)));
    if (shell < TRY(within("invalid minimum shell version", SemanticVersion::parse(minimum))))
        return fail("desktop {} or newer is required", minimum);
    return {};
}

Result<> check_requirements(BundleRequirements const& requirements, std::string_view shell_version)
{
    TRY(check_shell_version(requirements.minimumShellVersion, shell_version));

    auto const lowest = requirements.minimumShellProtocol;
    auto const highest = requirements.maximumShellProtocol;
    if (lowest < 1 || lowest > highest)
        return fail("bundle shell protocol range is invalid");
    if (lowest > SHELL_PROTOCOL_MAXIMUM || highest < SHELL_PROTOCOL_MINIMUM)
        return fail("desktop shell protocol {}-{} does not overlap required {}-{}", SHELL_PROTOCOL_MINIMUM,
            SHELL_PROTOCOL_MAXIMUM, lowest, highest);

    for (auto const& capability : requirements.requiredNativeCapabilities) {
        if (std::ranges::find(NATIVE_CAPABILITIES, capability) == std::end(NATIVE_CAPABILITIES))
            return fail("desktop capability is unavailable: {}", capability);
    }
    return {};
}

} // namespace

Result<BundleManifest> parse_bundle_manifest(std::string_view json)
{
    if (!text::isValidUtf8(json))
        return fail("invalid UTF-8");
    return ManifestReader(json).read();
}

std::string write_bundle_manifest(BundleManifest const& manifest)
{
    return json::encode(manifest, { .escapeMarkup = false });
}

Result<> validate_bundle_manifest(BundleManifest const& manifest, std::string_view shell_version)
{
    if (manifest.schemaVersion != BUNDLE_MANIFEST_SCHEMA)
        return fail("unsupported bundle manifest schema {}", manifest.schemaVersion);
    if (!is_safe_cache_identifier(manifest.version))
        return fail("bundle version is not a safe cache identifier");
    TRY(check_requirements(manifest.requirements, shell_version));
    if (text::trim(manifest.released).empty() || text::trim(manifest.sourceRevision).empty())
        return fail("bundle release metadata is incomplete");
    if (manifest.sizeBytes == 0)
        return fail("bundle size must be positive");
    if (manifest.sha256.size() != 64 || manifest.sha256.find_first_not_of("0123456789abcdef") != std::string::npos)
        return fail("bundle SHA-256 must be 64 lower-case hexadecimal characters");
    return check_bundle_url(manifest.url);
}

} // namespace zelvik
