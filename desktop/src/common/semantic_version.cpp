#include "common/semantic_version.h"

#include "base/text.h"

#include <algorithm>
#include <charconv>

namespace zelvik {
namespace {

bool is_number(std::string_view identifier)
{
    return std::ranges::all_of(identifier, [](char c) { return c >= '0' && c <= '9'; });
}

bool has_leading_zero(std::string_view number)
{
    return number.size() > 1 && number[0] == '0';
}

bool is_identifier(std::string_view identifier)
{
    constexpr std::string_view characters = "0123456789-ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
    return !identifier.empty() && identifier.find_first_not_of(characters) == std::string_view::npos;
}

Result<std::uint64_t> parse_number(std::string_view digits)
{
    std::uint64_t number = 0;
    auto const end = digits.data() + digits.size();
    auto const parsed = std::from_chars(digits.data(), end, number);
    if (digits.empty() || parsed.ptr != end)
        return fail("expected a number instead of {}", text::quote(digits));
    if (parsed.ec != std::errc())
        return fail("the number {} is too large", digits);
    if (has_leading_zero(digits))
        return fail("the number {} has a leading zero", digits);
    return number;
}

std::strong_ordering compare_identifier(std::string_view a, std::string_view b)
{
    bool const a_number = is_number(a);
    bool const b_number = is_number(b);
    if (a_number != b_number)
        return a_number ? std::strong_ordering::less : std::strong_ordering::greater;
    if (!a_number)
        return a <=> b;

    // Numbers may have any length, so compare them as text. Leading zeros (build identifiers only) break ties.
    auto const value
        = [](std::string_view number) { return number.substr(std::min(number.find_first_not_of('0'), number.size())); };
    if (auto const length = value(a).size() <=> value(b).size(); length != 0)
        return length;
    if (auto const digits = value(a) <=> value(b); digits != 0)
        return digits;
    return a.size() <=> b.size();
}

std::strong_ordering compare_identifiers(std::string_view a, std::string_view b)
{
    auto const a_list = text::split(a, '.');
    auto const b_list = text::split(b, '.');
    return std::lexicographical_compare_three_way(
        a_list.begin(), a_list.end(), b_list.begin(), b_list.end(), compare_identifier);
}

} // namespace

Result<SemanticVersion> SemanticVersion::parse(std::string_view source)
{
    // "+" ends the pre-release part. Pre-release and build identifiers may both contain hyphens.
    auto const plus = std::min(source.find('+'), source.size());
    auto const hyphen = std::min(source.find('-'), plus);

    auto const numbers = text::split(source.substr(0, hyphen), '.');
    if (numbers.size() != 3)
        return fail("{} is not three numbers with dots between them", text::quote(source.substr(0, hyphen)));
    SemanticVersion version;
    for (std::size_t index = 0; index < numbers.size(); ++index)
        version.numbers[index] = TRY(parse_number(numbers[index]));

    if (hyphen < plus) {
        version.pre_release = source.substr(hyphen + 1, plus - hyphen - 1);
        for (auto const identifier : text::split(version.pre_release, '.')) {
            if (!is_identifier(identifier) || (is_number(identifier) && has_leading_zero(identifier)))
                return fail("invalid pre-release identifier {}", text::quote(identifier));
        }
    }
    if (plus < source.size()) {
        version.build = source.substr(plus + 1);
        for (auto const identifier : text::split(version.build, '.')) {
            if (!is_identifier(identifier))
                return fail("invalid build identifier {}", text::quote(identifier));
        }
    }
    return version;
}

std::strong_ordering SemanticVersion::operator<=>(SemanticVersion const& other) const
{
    if (auto const order = numbers <=> other.numbers; order != 0)
        return order;
    if (pre_release.empty() != other.pre_release.empty())
        return pre_release.empty() ? std::strong_ordering::greater : std::strong_ordering::less;
    if (auto const order = compare_identifiers(pre_release, other.pre_release); order != 0)
        return order;
    if (build.empty() != other.build.empty())
        return build.empty() ? std::strong_ordering::less : std::strong_ordering::greater;
    return compare_identifiers(build, other.build);
}

} // namespace zelvik
