#include "permission/rules.h"

#include "base/text.h"

#include <re2/re2.h>

namespace zelvik::permission {
namespace {

struct ruleJSON {
    std::vector<std::string> Tools;
    std::string PathScope;
    std::optional<bool> Network;
    std::string Command;
    std::int64_t SizeOver = 0;
    std::string Verdict;
    std::string Reason;

    static constexpr auto fields = json::fields(json::field("tools", &ruleJSON::Tools),
        json::field("pathScope", &ruleJSON::PathScope), json::field("network", &ruleJSON::Network),
        json::field("command", &ruleJSON::Command), json::field("sizeOver", &ruleJSON::SizeOver),
        json::field("verdict", &ruleJSON::Verdict), json::field("reason", &ruleJSON::Reason));
};

struct rulesetJSON {
    std::vector<ruleJSON> SafetyFloor;
    std::map<std::string, std::vector<ruleJSON>> Postures;

    static constexpr auto fields = json::fields(
        json::field("safetyFloor", &rulesetJSON::SafetyFloor), json::field("postures", &rulesetJSON::Postures));
};

Result<permissionRule> compileRule(ruleJSON const& rule)
{
    permissionRule compiled {
        .Match = { .Tools = rule.Tools,
            .PathScope = std::string(text::trim(rule.PathScope)),
            .Network = rule.Network,
            .SizeOver = rule.SizeOver },
        .Verdict = text::toLower(text::trim(rule.Verdict)),
        .Reason = rule.Reason,
    };
    if (!text::isOneOf(compiled.Verdict, { Verdict::allow, Verdict::deny, Verdict::ask }))
        return fail("invalid verdict {}", text::quote(rule.Verdict));
    if (!text::isBlank(rule.Command)) {
        auto const command = std::make_shared<RE2>(rule.Command, RE2::Quiet);
        if (!command->ok())
            return fail("bad command regex: {}", command->error());
        compiled.Match.Command = command;
    }
    return compiled;
}

Result<std::vector<permissionRule>> compileRules(std::vector<ruleJSON> const& rules)
{
    std::vector<permissionRule> compiled;
    for (auto const& rule : rules) {
        auto one = compileRule(rule);
        if (!one)
            return fail(one.error().within(fmt::format("rule {}", compiled.size())));
        compiled.push_back(*std::move(one));
    }
    return compiled;
}

} // namespace

Result<permissionRuleset> parseRuleset(std::string_view text)
{
    auto const source = TRY(within("ruleset JSON", json::decode<rulesetJSON>(text)));
    permissionRuleset rules { .SafetyFloor = TRY(within("safetyFloor", compileRules(source.SafetyFloor))) };
    for (auto const& [name, list] : source.Postures) {
        auto compiled = TRY(within("posture " + text::quote(name), compileRules(list)));
        auto const posture = text::toLower(text::trim(name));
        if (!isKnownPosture(posture))
            return fail("ruleset names unsupported posture {}", text::quote(name));
        if (!rules.Postures.emplace(posture, std::move(compiled)).second)
            return fail("ruleset defines posture {} twice", text::quote(name));
    }
    if (rules.Postures.empty())
        return fail("ruleset has no postures");
    return rules;
}

Result<> checkRuleset(std::string_view text)
{
    TRY(parseRuleset(text));
    return {};
}

} // namespace zelvik::permission
