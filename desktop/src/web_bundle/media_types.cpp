/*
 * Maps names and contents to media types in two independent ways. Cached files are looked up by
 * extension alone in one table. Built-in assets are compared with byte signatures, then with
 * markup prefixes, and reach a second, smaller table only if neither matches. The tables differ in
 * some entries and in their fallback, so a type changed in one does not follow in the other. Both
 * are searched by bisection and must stay sorted.
 */
#include "web_bundle/media_types.h"

#include "base/text.h"
#include "web_bundle/relative_name.h"

#include <algorithm>

namespace zelvik {
namespace {

using namespace std::string_view_literals;

constexpr std::string_view unknown_type = "application/octet-stream";

// The extension has no dot and is in lower case, since the search compares it exactly.
struct Extension {
    std::string_view extension;
    std::string_view type;
};

constexpr Extension file_types[] = {
    // sorted by extension
    { "aac", "audio/aac" },
    { "apng", "image/apng" },
    { "avi", "video/x-msvideo" },
    { "avif", "image/avif" },
    { "bin", unknown_type },
    { "bmp", "image/bmp" },
    { "css", "text/css" },
    { "csv", "text/csv" },
    { "doc", "application/msword" },
    { "docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document" },
    { "eot", "application/vnd.ms-fontobject" },
    { "epub", "application/epub+zip" },
    { "flac", "audio/flac" },
    { "gif", "image/gif" },
    { "gz", "application/gzip" },
    { "htm", "text/html" },
    { "html", "text/html" },
    { "ico", "image/x-icon" },
    { "ics", "text/calendar" },
    { "jpeg", "image/jpeg" },
    { "jpg", "image/jpeg" },
    { "js", "text/javascript" },
    { "json", "application/json" },
    { "jsonld", "application/ld+json" },
    { "m4a", "audio/mp4" },
    { "map", "text/plain" },
    { "md", "text/markdown" },
    { "mjs", "application/javascript" },
    { "mov", "video/quicktime" },
    { "mp3", "audio/mpeg" },
    { "mp4", "video/mp4" },
    { "oga", "audio/ogg" },
    { "ogg", "audio/ogg" },
    { "ogv", "video/ogg" },
    { "opus", "audio/ogg" },
    { "otf", "font/otf" },
    { "pdf", "application/pdf" },
    { "png", "image/png" },
    { "pptx", "application/vnd.openxmlformats-officedocument.presentationml.presentation" },
    { "rtf", "application/rtf" },
    { "svg", "image/svg+xml" },
    { "tif", "image/tiff" },
    { "tiff", "image/tiff" },
    { "ttf", "font/ttf" },
    { "txt", "text/plain" },
    { "vtt", "text/vtt" },
    { "wasm", "application/wasm" },
    { "wav", "audio/wav" },
    { "weba", "audio/webm" },
    { "webm", "video/webm" },
    { "webmanifest", "application/manifest+json" },
    { "webp", "image/webp" },
    { "woff", "application/font-woff" },
    { "woff2", "font/woff2" },
    { "xhtml", "application/xhtml+xml" },
    { "xlsx", "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet" },
    { "xml", "text/xml" },
    { "yaml", "text/x-yaml" },
    { "yml", "text/x-yaml" },
    { "zip", "application/zip" },
};
// Turns an entry in the wrong place into a build error. The search in look_up() could otherwise
// miss extensions that are in the table.
static_assert(std::ranges::is_sorted(file_types, {}, &Extension::extension));

// Used once the content has given no answer, which is the normal case for scripts and style
// sheets, as they have no signature.
constexpr Extension asset_types[] = {
    { "bin", unknown_type },
    { "css", "text/css" },
    { "csv", "text/csv" },
    { "ico", "image/vnd.microsoft.icon" },
    { "js", "text/javascript" },
    { "json", "application/json" },
    { "jsonld", "application/ld+json" },
    { "less", "text/css" },
    { "mjs", "text/javascript" },
    { "mp4", "video/mp4" },
    { "rtf", "application/rtf" },
    { "sass", "text/css" },
    { "styl", "text/css" },
    { "svg", "image/svg+xml" },
    { "txt", "text/plain" },
};
static_assert(std::ranges::is_sorted(asset_types, {}, &Extension::extension));

template <std::size_t Count>
std::string_view look_up(Extension const (&table)[Count], std::string_view extension, std::string_view fallback)
{
    // Finds the first entry that is not less than the extension, which may be another one or the
    // end. For "jpe" in file_types it stops at "jpeg", so the comparison fails and the fallback is
    // returned.
    auto const found = std::ranges::lower_bound(table, extension, {}, &Extension::extension);
    return found != std::end(table) && found->extension == extension ? found->type : fallback;
}

// The offset skips leading bytes that vary, such as the box size before "ftyp". Signatures with
// zero bytes need the sv suffix: a plain literal would end at the first zero, and "\0asm" would
// become an empty prefix that matches all content.
struct Signature {
    std::size_t offset;
    std::string_view bytes;
    std::string_view type;
};

// Only signatures that no script or style sheet can start with. The first match wins.
constexpr Signature signatures[] = {
    { 0, "\x89PNG\r\n\x1a\n"sv, "image/png" },
    { 0, "\xff\xd8\xff"sv, "image/jpeg" },
    { 0, "GIF87a"sv, "image/gif" },
    { 0, "GIF89a"sv, "image/gif" },
    { 8, "WEBPVP8"sv, "image/webp" },
    { 4, "ftypavif"sv, "image/avif" },
    { 0, "\0\0\1\0"sv, "image/vnd.microsoft.icon" },
    { 0, "wOF2"sv, "font/woff2" },
    { 0, "wOFF"sv, "font/woff" },
    { 0, "\0\1\0\0\0"sv, "font/ttf" },
    { 0, "OTTO\0"sv, "font/otf" },
    { 8, "\0\0\1\0"sv, "application/vnd.ms-fontobject" }, // the three versions of the format
    { 8, "\1\0\2\0"sv, "application/vnd.ms-fontobject" },
    { 8, "\2\0\2\0"sv, "application/vnd.ms-fontobject" },
    { 0, "\0asm"sv, "application/wasm" },
    { 0,
        "\x7f"
        "ELF"sv,
        "application/x-executable" },
    { 0, "%PDF-"sv, "application/pdf" },
    { 0, "PK\3\4"sv, "application/zip" }, // office documents and e-books too
    { 0, "\x1f\x8b"sv, "application/gzip" },
    { 0, "OggS\0"sv, "audio/ogg" },
    { 0, "fLaC\0"sv, "audio/flac" },
    { 0, "ID3\2"sv, "audio/mpeg" },
    { 0, "ID3\3"sv, "audio/mpeg" },
    { 0, "ID3\4"sv, "audio/mpeg" },
    { 8, "WAVEfmt "sv, "audio/wav" },
    { 4, "ftyp"sv, "video/mp4" },
    { 0, "\x1a\x45\xdf\xa3"sv, "video/webm" },
    { 0, "#!"sv, "text/x-shellscript" },
};

// Prefixes of markup, matched case-insensitively after leading white space.
constexpr Signature markup[] = {
    { 0, "<!doctype html", "text/html" },
    { 0, "<html", "text/html" },
    { 0, "<head", "text/html" },
    { 0, "<title", "text/html" },
    { 0, "<body", "text/html" },
    { 0, "<script", "text/html" },
    { 0, "<style", "text/html" },
    { 0, "<div", "text/html" },
    { 0, "<!--", "text/html" },
    { 0, "<?xml", "text/xml" },
};

std::string_view type_of_content(std::string_view content)
{
    // The order decides between overlapping entries: "ftypavif" stands before "ftyp", or AVIF
    // images would be reported as video/mp4.
    for (auto const& [offset, bytes, type] : signatures) {
        // substr() throws if the offset lies past the end, so content that is too short has to be
        // ruled out first.
        if (content.size() >= offset && content.substr(offset).starts_with(bytes))
            return type;
    }
    // For blank content the search returns npos, which min() turns into the full size. The view
    // becomes empty and matches no tag.
    content.remove_prefix(std::min(content.find_first_not_of(" \t\r\n\f"), content.size()));
    // 16 characters cover the longest tag, "<!doctype html" with 14, without converting the whole
    // content.
    auto const prefix = text::toLower(content.substr(0, 16));
    for (auto const& [offset, tag, type] : markup) {
        if (prefix.starts_with(tag))
            return type;
    }
    // An empty view tells media_type_of_asset() to go on to the name.
    return {};
}

} // namespace

std::string_view media_type_of_file(std::string_view name)
{
    auto const extension = extension_of(name);
    // The table holds lower case, so "PNG" must be converted first. The result points into the
    // static table, not into the temporary lower-case text.
    return extension ? look_up(file_types, text::toLower(*extension), unknown_type) : unknown_type;
}

std::string_view media_type_of_asset(std::string_view requested_name, std::string_view content)
{
    // Decided before sniffing, because an SVG may start with "<?xml" or a comment and would then
    // be reported as text/xml or text/html.
    if (requested_name.ends_with(".svg"))
        return "image/svg+xml";
    if (auto const type = type_of_content(content); !type.empty())
        return type;
    auto const dot = requested_name.rfind('.');
    if (dot == std::string_view::npos)
        return unknown_type;
    // An extension that is not in the table gives text/html, unlike a name without a dot, which
    // gives the binary type above.
    return look_up(asset_types, requested_name.substr(dot + 1), "text/html");
}

} // namespace zelvik
