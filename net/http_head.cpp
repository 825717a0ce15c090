/*
 * Turns the text of a request or response head into a struct, and formats header lines for
 * writing. The parsers cut lines from the front of a string_view and stop at the first problem.
 * For a request the headers are read first, then the target, which may replace the Host header,
 * and then the body length, which depends on the headers. Refused heads carry an HTTP status in
 * the error, whereas bad chunk sizes and trailers give Cause::Syntax.
 */
#include "net/http_head.h"

#include "base/number.h"
#include "base/percent.h"
#include "base/text.h"

#include <algorithm>
#include <array>
#include <charconv>

namespace zelvik::http {

namespace {

std::unexpected<Error> refuse(int status, std::string_view reason)
{
    return fail(Error(std::string(reason), Cause::HttpStatus, status));
}

// The table is built at compile time. The parameter is unsigned so that bytes from 0x80 up index
// it correctly and count as not allowed.
bool isTokenCharacter(unsigned char c)
{
    static constexpr auto allowed = [] {
        std::array<bool, 256> table {};
        for (unsigned char const each : std::string_view("!#$%&'*+-.^_`|~0123456789abcdefghijklmnopqrstuvwxyz"
                                                         "ABCDEFGHIJKLMNOPQRSTUVWXYZ"))
            table[each] = true;
        return table;
    }();
    return allowed[c];
}

bool isToken(std::string_view text)
{
    return !text.empty() && std::ranges::all_of(text, isTokenCharacter);
}

// A tab may stand inside a header value, and bytes from 0x80 up pass as well.
bool isControl(unsigned char c)
{
    return (c < ' ' && c != '\t') || c == 0x7F;
}

// Without a line break the rest of the text is the last line, and later calls return an empty one:
// "a\r\nb" gives "a", then "b", then "". The loop in parseHeaders() ends on that.
std::string_view takeLine(std::string_view& text)
{
    auto const end = text.find("\r\n");
    auto const line = text.substr(0, end);
    text.remove_prefix(end == std::string_view::npos ? text.size() : end + 2);
    return line;
}

std::string_view trimBlanks(std::string_view text)
{
    while (!text.empty() && (text.front() == ' ' || text.front() == '\t'))
        text.remove_prefix(1);
    return text::trimRight(text, " \t");
}

Result<Headers> parseHeaders(std::string_view lines)
{
    Headers headers;
    for (auto line = takeLine(lines); !line.empty(); line = takeLine(lines)) {
        auto const colon = line.find(':');
        // This also refuses white space before the colon, and folded lines.
        if (colon == std::string_view::npos || !isToken(line.substr(0, colon)))
            return refuse(400, "malformed header");
        auto const value = trimBlanks(line.substr(colon + 1));
        // takeLine() splits only at a full "\r\n", so a lone "\r" or "\n" is still in the value
        // and is caught here.
        if (std::ranges::any_of(value, isControl))
            return refuse(400, "malformed header value");
        headers.add(line.substr(0, colon), std::string(value));
    }
    return headers;
}

// The comma-separated values of all headers with this name.
std::vector<std::string_view> valuesOf(Headers const& headers, std::string_view name)
{
    // A repeated header and a comma list look alike: two "Content-Length: 1" lines and one
    // "Content-Length: 1, 1" both give two values. The views must not outlive the headers.
    std::vector<std::string_view> values;
    for (auto const& [key, value] : headers) {
        if (!text::equalsIgnoringCase(key, name))
            continue;
        for (auto const part : text::split(value, ','))
            values.push_back(trimBlanks(part));
    }
    return values;
}

Result<> readTarget(std::string_view target, Request& request)
{
    if (std::ranges::any_of(target, [](unsigned char c) { return c <= ' ' || c == 0x7F; }))
        return refuse(400, "malformed request target");
    // The absolute form, as sent to a proxy: its host replaces the Host header.
    if (auto const scheme = target.find("://"); !target.starts_with('/') && scheme != std::string_view::npos) {
        auto const name = target.substr(0, scheme);
        if (!text::equalsIgnoringCase(name, "http") && !text::equalsIgnoringCase(name, "https"))
            return refuse(400, "malformed request target");
        target.remove_prefix(scheme + 3);
        auto const hostEnd = std::min(target.find_first_of("/?"), target.size());
        request.headers.set("Host", std::string(target.substr(0, hostEnd)));
        target.remove_prefix(hostEnd);
    } else if (!target.starts_with('/') && (target != "*" || request.method != "OPTIONS")) {
        return refuse(400, "malformed request target");
    }

    auto const pathEnd = std::min(target.find('?'), target.size());
    auto const path = target.substr(0, pathEnd);
    for (auto at = path.find('%'); at != std::string_view::npos; at = path.find('%', at + 1)) {
        unsigned byte = 0;
        auto const* const digits = path.data() + at + 1;
        // Two hexadecimal digits must follow: "%4" at the end is too short, and for "%4g"
        // from_chars stops after one digit. "%00" is refused so that no null character gets into
        // the path.
        if (path.size() - at < 3 || std::from_chars(digits, digits + 2, byte, 16).ptr != digits + 2 || byte == 0)
            return refuse(400, "malformed escape in the path");
    }
    request.path = path.empty() ? "/" : text::percentDecode(path);
    // Without a question mark pathEnd equals the size, and min() keeps substr() from throwing.
    request.query = target.substr(std::min(pathEnd + 1, target.size()));
    return {};
}

// Determines how the body is delimited. Ambiguity here is what allows request smuggling.
Result<> readFraming(RequestHead& head)
{
    auto const& headers = head.request.headers;
    if (headers.has("Transfer-Encoding")) {
        if (headers.has("Content-Length") || head.isVersion10)
            return refuse(400, "ambiguous body length");
        auto const encodings = valuesOf(headers, "Transfer-Encoding");
        if (encodings.size() != 1 || !text::equalsIgnoringCase(encodings.front(), "chunked"))
            return refuse(501, "unsupported transfer encoding");
        head.chunked = true;
    } else if (headers.has("Content-Length")) {
        auto const lengths = valuesOf(headers, "Content-Length");
        auto const length = text::toNumber<decltype(head.length)>(lengths.front());
        if (lengths.size() != 1 || !length)
            return refuse(400, "malformed content length");
        head.length = *length;
    }
    // With neither header, length stays 0: the request has no body.
    return {};
}

// The skip functions remove one element from the front of the text, and return false when it is not there.

bool skipToken(std::string_view& text)
{
    auto const length = std::size_t(std::ranges::find_if_not(text, isTokenCharacter) - text.begin());
    text.remove_prefix(length);
    return length > 0;
}

bool skipQuotedString(std::string_view& text)
{
    // Starts behind the opening quote, which the caller has checked. A backslash skips two
    // characters, so the inner quote in "a\"b" isn't taken for the end.
    for (std::size_t at = 1; at < text.size(); at += text[at] == '\\' ? 2 : 1) {
        if (text[at] == '"') {
            text.remove_prefix(at + 1);
            return true;
        }
    }
    return false;
}

// Also skips the spaces and tabs around the separator.
bool skipSeparator(std::string_view& text, char separator)
{
    auto const at = text.find_first_not_of(" \t");
    if (at == std::string_view::npos || text[at] != separator)
        return false;
    text.remove_prefix(std::min(text.find_first_not_of(" \t", at + 1), text.size()));
    return true;
}

// Any number of ";name", ";name=token" and ";name="quoted string"".
bool areChunkExtensions(std::string_view text)
{
    // Checked for the whole text at once, since skipQuotedString() itself accepts any character
    // between the quotes.
    if (std::ranges::any_of(text, isControl))
        return false;
    while (!text.empty()) {
        if (!skipSeparator(text, ';') || !skipToken(text))
            return false;
        // The value is optional, but an equals sign must be followed by one: ";a" and ";a=1" pass,
        // ";a=" doesn't.
        if (skipSeparator(text, '=') && !(text.starts_with('"') ? skipQuotedString(text) : skipToken(text)))
            return false;
    }
    return true;
}

} // namespace

Result<RequestHead> parseRequestHead(std::string_view text)
{
    auto const line = text::split(takeLine(text), ' ');
    // Adjacent spaces give an empty part, so a request line with two spaces after the method has
    // four parts and is refused.
    if (line.size() != 3 || !isToken(line[0]))
        return refuse(400, "malformed request line");
    if (line[2] != "HTTP/1.1" && line[2] != "HTTP/1.0")
        return refuse(505, "unsupported protocol version");

    RequestHead head;
    auto& request = head.request;
    request.method = line[0];
    request.headers = TRY(parseHeaders(text));
    head.isVersion10 = line[2] == "HTTP/1.0";
    // Comes before readTarget(), which sets Host from an absolute target and would hide a missing
    // header.
    if (auto const hosts = valuesOf(request.headers, "Host").size(); hosts > 1 || (hosts == 0 && !head.isVersion10))
        return refuse(400, "one Host header is required");
    TRY(readTarget(line[1], request));
    TRY(readFraming(head));
    if (auto const expected = request.headers.get("Expect"); !expected.empty() && !head.isVersion10) {
        if (!text::equalsIgnoringCase(expected, "100-continue"))
            return refuse(417, "unknown expectation");
        // Without a body there is nothing for the client to hold back, so the expectation is
        // dropped.
        head.expectsContinue = head.chunked || head.length > 0;
    }
    head.persistent = !head.isVersion10 && !headerHasToken(request.headers, "Connection", "close");
    return head;
}

Result<ResponseHead> parseResponseHead(std::string_view text)
{
    auto const line = takeLine(text);
    ResponseHead head;
    auto const* const digits = line.data() + std::string_view("HTTP/1.1 ").size();
    // The status takes the characters at offsets 9 to 11, as in "HTTP/1.1 200 OK", so 12 is the
    // least length. The reason behind it is ignored.
    if (!line.starts_with("HTTP/1.") || line.size() < 12
        || std::from_chars(digits, digits + 3, head.status).ptr != digits + 3)
        return refuse(502, "malformed status line");
    head.headers = TRY(parseHeaders(text));
    return head;
}

Result<std::uint64_t> parseChunkSize(std::string_view line)
{
    std::uint64_t size = 0;
    auto const* const end = line.data() + line.size();
    auto const parsed = std::from_chars(line.data(), end, size, 16);
    // For "1a;name=x" the size is 26 and the rest is checked as an extension. In "0x1a" the number
    // ends after the 0, and "x1a" is refused. An empty line or a size beyond 64 bits sets
    // parsed.ec.
    if (parsed.ec != std::errc() || !areChunkExtensions({ parsed.ptr, end }))
        return fail(Error("malformed chunk size", Cause::Syntax));
    return size;
}

Result<> checkTrailer(std::string_view line)
{
    // An empty line passes, as it holds no header.
    if (!parseHeaders(line))
        return fail(Error("malformed trailer", Cause::Syntax));
    return {};
}

bool headerHasToken(Headers const& headers, std::string_view name, std::string_view token)
{
    return headers.has(name) && std::ranges::any_of(valuesOf(headers, name), [&](auto value) {
        return text::equalsIgnoringCase(value, token);
    });
}

void appendHeader(std::string& head, std::string_view name, std::string_view value)
{
    auto const begin = std::ptrdiff_t(head.size());
    head.append(name).append(": ").append(value);
    // Starts at the name, so that a control character there is replaced too, while the line breaks
    // of earlier headers stay.
    std::replace_if(head.begin() + begin, head.end(), isControl, ' ');
    head.append("\r\n");
}

std::string_view reasonPhrase(int status)
{
    struct Phrase {
        int status;
        std::string_view text;
    };
    static constexpr Phrase phrases[] = {
        { 100, "Continue" },
        { 101, "Switching Protocols" },
        { 200, "OK" },
        { 201, "Created" },
        { 202, "Accepted" },
        { 204, "No Content" },
        { 206, "Partial Content" },
        { 301, "Moved Permanently" },
        { 302, "Found" },
        { 303, "See Other" },
        { 304, "Not Modified" },
        { 307, "Temporary Redirect" },
        { 308, "Permanent Redirect" },
        { 400, "Bad Request" },
        { 401, "Unauthorized" },
        { 402, "Payment Required" },
        { 403, "Forbidden" },
        { 404, "Not Found" },
        { 405, "Method Not Allowed" },
        { 408, "Request Timeout" },
        { 409, "Conflict" },
        { 410, "Gone" },
        { 412, "Precondition Failed" },
        { 413, "Payload Too Large" },
        { 415, "Unsupported Media Type" },
        { 416, "Range Not Satisfiable" },
        { 417, "Expectation Failed" },
        { 422, "Unprocessable Entity" },
        { 426, "Upgrade Required" },
        { 429, "Too Many Requests" },
        { 431, "Request Header Fields Too Large" },
        { 499, "Client Closed Request" },
        { 500, "Internal Server Error" },
        { 501, "Not Implemented" },
        { 502, "Bad Gateway" },
        { 503, "Service Unavailable" },
        { 504, "Gateway Timeout" },
        { 505, "HTTP Version Not Supported" },
    };
    auto const* const found = std::ranges::find(phrases, status, &Phrase::status);
    // An unlisted status is no error: it gets an empty phrase, and the number alone tells the
    // client the result.
    return found == std::end(phrases) ? "" : found->text;
}

} // namespace zelvik::http
