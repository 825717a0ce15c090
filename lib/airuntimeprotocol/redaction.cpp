#include "lib/airuntimeprotocol/redaction.h"

#include "base/json.h"
#include "base/text.h"

#include <algorithm>
#include <fmt/core.h>
#include <re2/re2.h>

namespace zelvik::airuntimeprotocol {

namespace {

constexpr char redacted[] = "[redacted]";
constexpr char localPath[] = "local path";
// An event's data may have 256 KiB, and the command is not all of it.
constexpr std::size_t maxApprovalCommand = 192 << 10;
constexpr char hiddenCommandWarning[] = "[warning: the redacted text may run a command] ";

// Matches bytes, so that invalid UTF-8 inside a secret doesn't end the match.
struct Pattern : RE2 {
    explicit Pattern(std::string const& pattern)
        : RE2(pattern, RE2::Latin1)
    {
    }
};

// A secret that begins with a quote runs to the closing quote, blanks included. A quote before a blank or a shell
// operator is taken to close a string, as in grep "password:" file, so that the rest of a command stays visible.
std::string secretValue(std::string_view unquotedCharacter)
{
    constexpr auto doubleQuoted = R"re("(?:(?:[^"\\\s;&|]|\\.)(?:[^"\\]|\\(?s:.))*)?")re";
    constexpr auto singleQuoted = R"re('(?:[^'\s;&|][^']*)?'(?:\\')?)re"; // with the escape of 'it'\''s'
    constexpr auto escapeQuoted = R"re(\\"(?:[^\s;&|].*?)??\\")re";       // inside a JSON string or a quoted command
    constexpr auto unclosed = R"re(\\?["'][^\s;&|][^\r\n;&|]*)re";
    return fmt::format(
        "(?:(?:{1}|{2}|{3})+{0}*|{4}|{0}+)", unquotedCharacter, doubleQuoted, singleQuoted, escapeQuoted, unclosed);
}

// ---- Where a secret stands

// A name such as "password", OPENAI_API_KEY, access-token or clientSecret, and what follows it. A quote may close it.
constexpr std::string_view secretName
    = R"(\b[a-z0-9_-]*(?:api[_-]?key|token|secret|password|[_-](?:key(?:[_-]id)?|credentials?|pat)))";
constexpr std::string_view assignment = R"((?:\\?["'])?\s*[:=]\s*)";
// An option of a command. In "single-token decoding" there is none.
constexpr std::string_view secretOption = R"(\B--?(?:[a-z0-9]+-)*(?:api[-_]?key|token|secret|password)(?:=|\s+))";
constexpr std::string_view urlUser = R"([a-z][a-z0-9+.-]*://[^/\s:@]*:)";

struct Patterns {
    Pattern assignedSecret { fmt::format("(?i)({}){}{}", secretName, assignment, secretValue(R"([^\s,;])")) };
    Pattern optionValue { fmt::format("(?i)({}){}", secretOption, secretValue(R"([^\s])")) };
    Pattern urlPassword { fmt::format(R"((?i)({})[^\s/]+(@))", urlUser) };
    Pattern authorizationHeader { R"((?i)authorization(\\?["'])?\s*[:=]\s*)" };
    Pattern bearerToken { R"((?i)(\bbearer\s+)[a-z0-9._~+/=-]+)" };
    // Every real token has a digit; "the bearer of it" is prose.
    Pattern bearerTokenWithDigit { R"((?i)(\bbearer\s+)[a-z._~+/=-]*[0-9][a-z0-9._~+/=-]*)" };

    // Keys that are known by how they begin, wherever they stand: those of AI services, GitHub, Slack and AWS, and JSON
    // web tokens.
    Pattern knownKey { R"(\b(?:sk-[a-z0-9-]*\w{20,}[\w-]*|gh[a-z]_\w{20,}|github_pat_\w{20,}|xox[a-z]-[\w-]{10,})"
                       R"(|AKIA[A-Z0-9]{16}|eyJ[\w-]{10,}\.[\w-]{10,}(?:\.[\w-]+)?))" };

    // The group is what stands where a secret could stand.
    Pattern possibleSecret { fmt::format(
        R"re((?i)(?:{}{}|{}|{}|\b(?:bearer|basic)\s+)(?:\\?["'])?([a-z0-9_.~+/=-]{{16,}}))re", secretName, assignment,
        secretOption, urlUser) };

    // The group is the path.
    Pattern runtimeWindowsPath { R"((?i)\b([a-z]:[\\/][^\s"'<>`]+))" };
    Pattern runtimeUnixPath { R"((?:^|[\s("'=`])(/(?:[^/\s"'<>`]+/)*[^/\s"'<>`]*))" };
};

// Compiled on first use: a stdio bridge never needs them.
Patterns const& patterns()
{
    static Patterns const& compiled = *new Patterns; // never destroyed; tasks may still redact while the process exits
    return compiled;
}

struct Match {
    std::size_t begin;
    std::size_t end;
    std::string_view group; // the first
};

std::optional<Match> findMatch(RE2 const& pattern, std::string_view text, std::size_t from)
{
    re2::StringPiece found[2];
    if (!pattern.Match({ text.data(), text.size() }, from, text.size(), RE2::UNANCHORED, found, 2))
        return std::nullopt;
    std::size_t const begin = found[0].data() - text.data();
    return Match { begin, begin + found[0].size(), { found[1].data(), found[1].size() } };
}

bool isQuote(char c)
{
    return c == '"' || c == '\'';
}

// Where the value that follows an authorization header's name begins and ends.
std::pair<std::size_t, std::size_t> authorizationValue(std::string_view text, Match const& header)
{
    auto const endAt = [&](std::size_t position) { return std::min(position, text.size()); };
    auto const rest = text.substr(header.end);
    bool const nameIsQuoted = !header.group.empty();
    if (!nameIsQuoted && header.begin > 0 && isQuote(text[header.begin - 1]))
        return { header.end, endAt(text.find(text[header.begin - 1], header.end)) };
    for (std::string_view const quote : { "\"", "'", "\\\"" }) {
        // As in secretValue(), a quote before a blank or a shell operator closes a string and opens no value.
        if (!rest.starts_with(quote) || rest.substr(quote.size(), 1).find_first_of(" \t\r\n;&|") == 0)
            continue;
        auto const begin = header.end + quote.size();
        auto end = text.find(quote, begin);
        while (end != std::string_view::npos && quote == "\"" && text[end - 1] == '\\')
            end = text.find(quote, end + 1);
        return { begin, endAt(end) };
    }
    return { header.end, endAt(text.find_first_of("\r\n;&|", header.end)) };
}

std::string redactApprovalAuthorization(std::string_view text)
{
    std::string result;
    std::size_t cursor = 0;
    while (auto const header = findMatch(patterns().authorizationHeader, text, cursor)) {
        auto const [begin, end] = authorizationValue(text, *header);
        result.append(text.substr(cursor, begin - cursor)).append(redacted);
        cursor = end;
    }
    return result.append(text.substr(cursor));
}

// The pattern's group ends with the match.
std::string replaceGroups(
    RE2 const& pattern, std::string_view text, std::function<std::string(std::string_view)> const& display)
{
    std::string result;
    std::size_t cursor = 0;
    while (auto const match = findMatch(pattern, text, cursor)) {
        auto const groupBegin = match->end - match->group.size();
        result.append(text.substr(cursor, groupBegin - cursor)).append(display(match->group));
        cursor = match->end;
    }
    return result.append(text.substr(cursor));
}

// Whether the text is a key or a token, and no word, name or expression. Random characters change between small
// letters, capital letters and digits far more often than names do.
bool isRandom(std::string_view text)
{
    enum Kind { Other, Small, Capital, Digit };
    auto const kindOf = [](char c) {
        return c >= 'a' && c <= 'z' ? Small : c >= 'A' && c <= 'Z' ? Capital : c >= '0' && c <= '9' ? Digit : Other;
    };
    std::size_t changes = 0;
    auto previous = Other;
    for (char const c : text) {
        auto const kind = kindOf(c);
        bool const startsWord = previous == Capital && kind == Small; // as in "getToken"
        changes += kind != previous && kind != Other && previous != Other && !startsWord;
        previous = kind;
    }
    return changes * 4 >= text.size();
}

// Counts what can make a shell run a command or redirect one, or an interpreter call a function. Quoted ones count too:
// the text may be passed to sh -c or python3 -c.
std::size_t countShellOperators(std::string_view text)
{
    std::size_t count = 0;
    for (; !text.empty(); text.remove_prefix(1))
        count += std::string_view("(`;&|<>\n").contains(text.front());
    return count;
}

std::string truncate(std::string text, std::size_t limit)
{
    if (text.size() > limit)
        text.replace(limit, std::string::npos, "...");
    return text;
}

// Leaves out what an event can't hold. In JSON, some characters take up to six bytes.
std::string withoutMiddle(std::string text)
{
    auto const fits = [](std::string const& shown) { return json::encode(shown).size() <= maxApprovalCommand; };
    if (text.size() <= maxApprovalCommand && fits(text))
        return text;
    for (auto half = maxApprovalCommand / 2 - 100;; half /= 2) { // the warning needs some room too
        auto const begin = text::firstBytes(text, half);
        auto const rest = std::string_view(text).substr(begin.size());
        auto const end = rest.substr(text::firstBytes(rest, rest.size() - std::min(half, rest.size())).size());
        auto shown = fmt::format("[warning: {} bytes are left out in the middle, at the mark] {}\n[left out]\n{}",
            text.size() - begin.size() - end.size(), begin, end);
        if (fits(shown))
            return shown;
    }
}

std::string withForwardSlashes(std::string_view path)
{
    return text::replaceAll(std::string(text::trim(path)), "\\", "/");
}

std::string normalizePath(std::string_view path)
{
    auto normalized = withForwardSlashes(path);
    if (normalized.ends_with('/'))
        normalized.pop_back();
    return normalized;
}

// What follows the root in the candidate, when the candidate begins with it. Drive paths ignore letter case, which can
// change a text's length in bytes, so the prefix is measured in characters.
std::optional<std::string_view> afterRoot(std::string_view candidate, std::string_view root)
{
    auto const prefix = text::firstCharacters(candidate, text::characterCount(root));
    bool const isDrivePath = root.size() >= 2 && root[1] == ':';
    if (isDrivePath ? text::toLowerUnicode(prefix) != text::toLowerUnicode(root) : prefix != root)
        return std::nullopt;
    return candidate.substr(prefix.size());
}

std::string withoutSecrets(std::string_view original, Pattern const& bearerToken)
{
    std::string result(original);
    RE2::GlobalReplace(&result, bearerToken, R"(\1[redacted])");
    result = redactApprovalAuthorization(result);
    RE2::GlobalReplace(&result, patterns().urlPassword, R"(\1[redacted]\2)");
    RE2::GlobalReplace(&result, patterns().optionValue, R"(\1[redacted])");
    RE2::GlobalReplace(&result, patterns().assignedSecret, R"(\1=[redacted])");
    RE2::GlobalReplace(&result, patterns().knownKey, redacted);
    return result;
}

bool staysInside(std::string_view relativePath)
{
    return std::ranges::none_of(text::split(relativePath, '/'), [](auto part) {
        return text::isOneOf(part, { "", ".", ".." });
    });
}

} // namespace

std::string sanitizeRuntimeSecrets(std::string_view text)
{
    return withoutSecrets(text, patterns().bearerToken);
}

std::string redactSecretValues(std::string_view original)
{
    auto result = replaceGroups(patterns().possibleSecret, original, [](std::string_view value) {
        auto const key = text::trimRight(value, "."); // the end of a sentence
        return isRandom(key) ? redacted + std::string(value.substr(key.size())) : std::string(value);
    });
    RE2::GlobalReplace(&result, patterns().knownKey, redacted);
    return result;
}

std::string SanitizeApprovalCommand(std::string_view command)
{
    command = text::trim(command);
    auto const shown = withoutSecrets(command, patterns().bearerTokenWithDigit);
    bool const hidesOperator = countShellOperators(shown) < countShellOperators(command);
    return (hidesOperator ? hiddenCommandWarning : "") + withoutMiddle(shown);
}

std::string SanitizeToolDetail(std::string_view detail)
{
    auto result = replaceAbsolutePaths(sanitizeRuntimeSecrets(text::trim(detail)), [](auto) { return localPath; });
    std::erase(result, '\0');
    return truncate(std::move(result), 8000);
}

std::string replaceAbsolutePaths(
    std::string_view text, std::function<std::string(std::string_view path)> const& display)
{
    return replaceGroups(
        patterns().runtimeUnixPath, replaceGroups(patterns().runtimeWindowsPath, text, display), display);
}

std::string ApprovalWorkingDirectory(std::string_view folder)
{
    return sanitizeRuntimeSecrets(text::trim(folder));
}

std::string managedWorkspaceName(std::string_view folder)
{
    auto const path = withForwardSlashes(folder);
    if (path.empty())
        return {};
    auto const element = text::split(text::trimRight(path, "/"), '/').back();
    if (element.empty() || element == ".")
        return "Managed workspace";
    return "Managed workspace / " + SanitizeApprovalCommand(element);
}

std::optional<std::string> SafeRepositoryRelativePath(std::string_view candidate, std::vector<std::string> const& roots)
{
    auto const path = normalizePath(candidate);
    for (auto const& given : roots) {
        auto const root = normalizePath(given);
        auto const rest = root.empty() ? std::nullopt : afterRoot(path, root);
        if (rest && rest->empty())
            return ".";
        if (rest && rest->starts_with('/') && staysInside(rest->substr(1)))
            return std::string(rest->substr(1));
    }
    return std::nullopt;
}

std::string RepositoryPathDisplay(std::string_view candidate, std::vector<std::string> const& roots)
{
    auto const path = text::trimRight(candidate, ".,;:!?)]}");
    return SafeRepositoryRelativePath(path, roots).value_or(localPath).append(candidate.substr(path.size()));
}

std::string PreserveRedactedDeltaBoundary(std::string_view raw, std::string sanitized)
{
    bool const startsWithPath
        = raw.starts_with('/') || (raw.size() >= 3 && raw[1] == ':' && (raw[2] == '\\' || raw[2] == '/'));
    if (startsWithPath && sanitized.starts_with(localPath))
        sanitized.insert(0, " ");
    return sanitized;
}

} // namespace zelvik::airuntimeprotocol
