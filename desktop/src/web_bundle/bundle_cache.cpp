#include "web_bundle/bundle_cache.h"

#include "base/log.h"
#include "base/text.h"
#include "common/whole_file.h"
#include "web_bundle/bundle_manifest.h"
#include "web_bundle/relative_name.h"

#include <algorithm>

namespace zelvik {
namespace {

// The "_nuxt/" paths in the page's src and href attributes. The order determines which one an error names.
std::vector<std::string> asset_references(std::string_view page)
{
    std::vector<std::string> references;
    for (char const quote : { '"', '\'' }) {
        for (std::string_view const attribute : { "src=", "href=" }) {
            auto const needle = std::string(attribute) + quote;
            std::size_t at = 0;
            while ((at = page.find(needle, at)) != std::string_view::npos) {
                auto const start = at + needle.size();
                auto const end = page.find(quote, start);
                if (end == std::string_view::npos)
                    break;
                at = end + 1;

                auto value = page.substr(start, end - start);
                value = value.substr(0, value.find_first_of("?#"));
                value.remove_prefix(std::min(value.find_first_not_of('/'), value.size()));
                if (value.starts_with("_nuxt/") && std::ranges::find(references, value) == references.end())
                    references.emplace_back(value);
            }
        }
    }
    return references;
}

} // namespace

std::optional<std::string> read_bundle_marker(Path const& cache, std::string_view marker)
{
    auto const content = readFile(cache / marker);
    if (!content || !text::isValidUtf8(*content))
        return std::nullopt;
    auto const version = text::trim(*content);
    return version.empty() ? std::nullopt : std::optional<std::string>(version);
}

Result<> write_bundle_marker(Path const& cache, std::string_view marker, std::string_view version)
{
    Path const target = cache / marker;
    Path const temporary = cache / fmt::format("{}.tmp", marker);
    TRY(within(fmt::format("write {}.tmp", marker), replaceFile(temporary, version, Access::Ordinary)));

    std::error_code failure;
    std::filesystem::rename(temporary, target, failure);
    if (!failure)
        return {};

    std::error_code ignored;
    if (!std::filesystem::exists(std::filesystem::symlink_status(target, ignored)))
        return fail("rename {}: {}", marker, failure.message());
    // The target exists and can't be replaced by a rename, for example because it is a folder.
    std::error_code remove_error;
    std::filesystem::remove(target, remove_error);
    if (remove_error)
        return fail("remove stale {} after {}: {}", marker, failure.message(), remove_error.message());
    std::filesystem::rename(temporary, target, failure);
    if (failure)
        return fail("rename {}: {}", marker, failure.message());
    return {};
}

Result<> validate_extracted_bundle(Path const& folder)
{
    auto const page = TRY(read_text_file(folder / "index.html"));
    auto const references = asset_references(page);
    if (references.empty())
        return fail("root index.html has no _nuxt asset references");
    for (auto const& reference : references) {
        auto const name = normalize_name(reference);
        if (!name)
            return fail("invalid asset path in root index.html: {}", reference);
        std::error_code ignored;
        if (!std::filesystem::is_regular_file(folder / *name, ignored))
            return fail("missing asset referenced by root index.html: {}", reference);
    }
    return {};
}

Result<> validate_cached_bundle(Path const& cache, std::string_view version, std::string_view shell_version)
{
    Path const folder = cache / version;
    TRY(validate_extracted_bundle(folder));

    Path const metadata = folder / BUNDLE_METADATA_FILE;
    std::error_code ignored;
    if (!std::filesystem::is_regular_file(metadata, ignored))
        return {};
    auto const json = TRY(read_whole_file(metadata));
    auto const manifest = TRY(within("parse " + metadata.native(), parse_bundle_manifest(json)));
    return validate_bundle_manifest(manifest, shell_version);
}

std::optional<std::string> resolve_cached_bundle(Path const& cache, std::string_view shell_version, Log& log)
{
    auto const usable = [&](std::string_view marker) -> std::optional<std::string> {
        auto const version = read_bundle_marker(cache, marker);
        if (!version)
            return std::nullopt;
        auto const valid = validate_cached_bundle(cache, *version, shell_version);
        if (valid)
            return version;
        log("[web-bundle] clearing invalid {} bundle {}: {}", marker, *version, valid.error().text());
        std::error_code ignored;
        std::filesystem::remove(cache / marker, ignored);
        return std::nullopt;
    };

    if (auto active = usable("active"))
        return active;
    auto previous = usable("previous");
    if (previous) {
        if (auto const restored = write_bundle_marker(cache, "active", *previous); !restored)
            log("[web-bundle] could not restore previous bundle {}: {}", *previous, restored.error().text());
    }
    return previous;
}

void remove_old_bundles(Path const& cache, std::vector<std::string> const& keep, Log& log)
{
    std::error_code failure;
    std::filesystem::directory_iterator entries(cache, failure);
    for (; !failure && entries != std::filesystem::directory_iterator(); entries.increment(failure)) {
        auto const name = entries->path().filename().native();
        std::error_code ignored;
        if (name.starts_with('.') || std::ranges::find(keep, name) != keep.end() || !entries->is_directory(ignored))
            continue;
        log("[web-bundle] gc removing old version: {}", text::toValidUtf8(name));
        (void)removeAll(entries->path());
    }
}

} // namespace zelvik
