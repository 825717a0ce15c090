#include "lib/web/media_type.h"

#include "base/text.h"

#include <algorithm>

namespace zelvik {

namespace {

using namespace std::string_view_literals;

struct Signature {
    std::string_view start;
    std::size_t offset; // of `rest`
    std::string_view rest;
    std::string_view type;
};

constexpr Signature signatures[] = {
    { "%PDF-", 0, "", "application/pdf" },
    { "%!PS-Adobe-", 0, "", "application/postscript" },
    { "\xFE\xFF", 0, "", "text/plain" },
    { "\xFF\xFE", 0, "", "text/plain" },
    { "\xEF\xBB\xBF", 0, "", "text/plain" },
    { "\0\0\1\0"sv, 0, "", "image/x-icon" },
    { "\0\0\2\0"sv, 0, "", "image/x-icon" },
    { "BM", 0, "", "image/bmp" },
    { "GIF87a", 0, "", "image/gif" },
    { "GIF89a", 0, "", "image/gif" },
    { "RIFF", 8, "WEBPVP", "image/webp" },
    { "\x89PNG\r\n\x1A\n", 0, "", "image/png" },
    { "\xFF\xD8\xFF", 0, "", "image/jpeg" },
    { "FORM", 8, "AIFF", "audio/aiff" },
    { "ID3", 0, "", "audio/mpeg" },
    { "OggS\0"sv, 0, "", "application/ogg" },
    { "MThd\0\0\0\6"sv, 0, "", "audio/midi" },
    { "RIFF", 8, "AVI ", "video/avi" },
    { "RIFF", 8, "WAVE", "audio/wave" },
    { "", 4, "ftypmp4", "video/mp4" },
    { "\x1A\x45\xDF\xA3", 0, "", "video/webm" },
    { "\x1F\x8B\x08", 0, "", "application/x-gzip" },
    { "PK\3\4", 0, "", "application/zip" },
    { "Rar \x1A\7\0"sv, 0, "", "application/x-rar-compressed" },
};

constexpr std::string_view htmlTags[] = { "<!doctype html", "<html", "<head", "<script", "<iframe", "<h1", "<div",
    "<font", "<table", "<a", "<style", "<title", "<b", "<body", "<br", "<p", "<!--" };

bool isHtml(std::string_view content)
{
    auto const start = text::toLower(content.substr(0, 16));
    return std::ranges::any_of(htmlTags, [&](std::string_view tag) {
        return start.starts_with(tag) && start.size() > tag.size()
            && (tag == "<!--" || start[tag.size()] == ' ' || start[tag.size()] == '>');
    });
}

bool isBinary(unsigned char c)
{
    return c < 0x20 && c != '\t' && c != '\n' && c != '\f' && c != '\r' && c != 0x1B;
}

} // namespace

std::string_view sniffMediaType(std::string_view content)
{
    content = content.substr(0, 512);
    auto markup = content;
    markup.remove_prefix(std::min(content.find_first_not_of("\t\n\f\r "), content.size()));
    if (isHtml(markup))
        return "text/html";
    if (markup.starts_with("<?xml"))
        return "text/xml";
    for (auto const& [start, offset, rest, type] : signatures) {
        if (content.starts_with(start) && content.size() >= offset && content.substr(offset).starts_with(rest))
            return type;
    }
    return std::ranges::any_of(content, isBinary) ? "application/octet-stream" : "text/plain";
}

} // namespace zelvik
