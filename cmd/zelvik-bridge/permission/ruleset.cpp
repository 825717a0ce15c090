#include "permission/ruleset.h"

#include "base/text.h"

#include <algorithm>
#include <re2/re2.h>

namespace zelvik::permission {

namespace {

struct ruleJSON {
    std::vector<std::string> tools;
    std::string pathScope;
    std::optional<bool> network;
    std::string command;
    std::int64_t sizeOver = 0;
    std::string verdict;
    std::string reason;

    static constexpr auto fields = json::fields(json::field("tools", &ruleJSON::tools),
        json::field("pathScope", &ruleJSON::pathScope), json::field("network", &ruleJSON::network),
        json::field("command", &ruleJSON::command), json::field("sizeOver", &ruleJSON::sizeOver),
        json::field("verdict", &ruleJSON::verdict), json::field("reason", &ruleJSON::reason));
};

struct rulesetJSON {
    std::vector<ruleJSON> safetyFloor;
    std::map<std::string, std::vector<ruleJSON>> postures;

    static constexpr auto fields = json::fields(
        json::field("safetyFloor", &rulesetJSON::safetyFloor), json::field("postures", &rulesetJSON::postures));
};

bool isKnownPosture(std::string_view normalized)
{
    return text::isOneOf(normalized, { "ask", "auto", "auto-outward", "auto-accept-edits" });
}

Result<std::vector<permissionRule>> compileRules(std::vector<ruleJSON> const& rules)
{
    std::vector<permissionRule> compiled;
    for (auto const& rule : rules) {
        auto verdict = text::toLower(text::trim(rule.verdict));
        if (!text::isOneOf(verdict, { permissionVerdict::allow, permissionVerdict::deny, permissionVerdict::ask }))
            return fail("rule {}: invalid verdict {}", compiled.size(), text::quote(rule.verdict));
        std::shared_ptr<RE2 const> command;
        if (!text::isBlank(rule.command)) {
            command = std::make_shared<RE2 const>(rule.command, RE2::Quiet);
            if (!command->ok())
                return fail("rule {}: bad command regex: {}", compiled.size(), command->error());
        }
        compiled.push_back(
            { { rule.tools, std::string(text::trim(rule.pathScope)), rule.network, std::move(command), rule.sizeOver },
                std::move(verdict), rule.reason });
    }
    return compiled;
}

permissionRule const* findRule(std::vector<permissionRule> const& rules, permissionSignals const& signals)
{
    auto const rule = std::ranges::find_if(rules, [&](auto const& each) { return each.Match.matches(signals); });
    return rule == rules.end() ? nullptr : &*rule;
}

} // namespace

std::string normalizePosture(std::string_view posture)
{
    auto normalized = text::toLower(text::trim(posture));
    return isKnownPosture(normalized) ? normalized : "auto";
}

bool ruleMatch::matches(permissionSignals const& signals) const
{
    return (Tools.empty() || isTool(signals.Tool, Tools))
        && (PathScope.empty() || std::ranges::count(signals.PathScopes, PathScope) > 0)
        && (!Network || *Network == signals.Network) && (!Command || RE2::PartialMatch(signals.Command, *Command))
        && (SizeOver <= 0 || signals.WriteSize > SizeOver);
}

Ruling permissionRuleset::evaluate(std::string_view posture, permissionSignals const& signals) const
{
    auto const* rule = findRule(SafetyFloor, signals);
    auto const rules = Postures.find(normalizePosture(posture));
    if (!rule && rules != Postures.end())
        rule = findRule(rules->second, signals);
    if (!rule)
        return { permissionVerdict::ask, "No matching rule; asking to be safe." };
    return { rule->Verdict, rule->Reason };
}

Result<permissionRuleset> parseRuleset(std::string_view json)
{
    auto const document = TRY(within("ruleset JSON", json::decode<rulesetJSON>(json)));
    permissionRuleset ruleset { .SafetyFloor = TRY(within("safetyFloor", compileRules(document.safetyFloor))) };
    for (auto const& [name, rules] : document.postures) {
        auto compiled = TRY(within("posture " + text::quote(name), compileRules(rules)));
        auto const posture = text::toLower(text::trim(name));
        if (!isKnownPosture(posture))
            return fail("ruleset names unsupported posture {}", text::quote(name));
        if (!ruleset.Postures.try_emplace(posture, std::move(compiled)).second)
            return fail("ruleset defines posture {} twice", text::quote(name));
    }
    if (ruleset.Postures.empty())
        return fail("ruleset has no postures");
    return ruleset;
}

permissionRuleset resolveRuleset(DB& cache)
{
    auto rows = cache.read(Context::background(), "SELECT body FROM permission_ruleset_cache WHERE id = 1");
    bool const synced = rows && rows->next().value_or(false);
    auto ruleset = synced ? parseRuleset(rows->text(0)) : fail("not synced");
    if (!ruleset)
        return defaultRuleset();
    auto const& builtIn = defaultRuleset().SafetyFloor;
    ruleset->SafetyFloor.insert(ruleset->SafetyFloor.begin(), builtIn.begin(), builtIn.end());
    return *std::move(ruleset);
}

} // namespace zelvik::permission
