#include "lifecycle/review_reply.h"

#include "base/text.h"

#include <algorithm>
#include <span>

namespace zelvik::lifecycle {

namespace {

using runs::reviewFinding;

std::initializer_list<std::string_view> const mustFixTokens
    = { "must-fix", "must fix", "mustfix", "verdict: fail", "needs fix", "needs-fix" };
std::initializer_list<std::string_view> const passTokens
    = { "verdict: pass", "verdict:pass", "verdict pass", "passes review", "looks good - pass", "result: pass" };

std::string_view severityOf(std::string_view tag)
{
    if (text::isOneOf(tag, { "blocker", "block", "critical" }))
        return "blocker";
    return text::isOneOf(tag, { "minor", "low", "nit", "nitpick" }) ? "minor" : "major";
}

std::string_view withoutBullet(std::string_view line)
{
    for (line = text::trim(line);;) {
        if (line.starts_with("•"))
            line.remove_prefix(std::string_view("•").size());
        else if (!line.empty() && std::string_view("-* \t").contains(line.front()))
            line.remove_prefix(1);
        else
            return line;
    }
}

// "[major] The migration is missing."
std::optional<reviewFinding> findingIn(std::string_view line)
{
    line = withoutBullet(line);
    auto const end = line.find(']');
    if (!line.starts_with('[') || end == std::string_view::npos)
        return std::nullopt;
    auto const tag = text::toLower(text::trim(line.substr(1, end - 1)));
    if (tag.empty())
        return std::nullopt;
    return reviewFinding { std::string(severityOf(tag)), std::string(text::trim(line.substr(end + 1))) };
}

int rank(reviewFinding const& finding)
{
    return finding.Severity == "minor" ? 2 : finding.Severity == "major" ? 1 : 0;
}

} // namespace

ReviewReply parseReviewReply(std::string_view reply)
{
    ReviewReply parsed;
    for (auto const line : text::split(reply, '\n')) {
        if (auto finding = findingIn(line))
            parsed.findings.push_back(*std::move(finding));
    }
    auto const lower = text::toLower(reply);
    bool const onlyMinor = std::ranges::all_of(parsed.findings, [](auto const& finding) { return rank(finding) == 2; });
    if (onlyMinor && text::containsAny(lower, passTokens) && !text::containsAny(lower, mustFixTokens))
        parsed.verdict = gateVerdict::pass;
    return parsed;
}

std::string summarizeFindings(std::vector<reviewFinding> findings)
{
    std::ranges::stable_sort(findings, {}, rank);
    std::vector<std::string> lines;
    for (auto const& finding : findings)
        lines.push_back(fmt::format("[{}] {}", finding.Severity, finding.Message));
    return text::join(lines, "\n");
}

} // namespace zelvik::lifecycle
