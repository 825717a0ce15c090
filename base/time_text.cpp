/*
 * Converts times and durations to text and parses the RFC 3339 and HTTP forms of a time. Parsing
 * reads fields one after another through a FieldReader, which remembers a mismatch, so that
 * parseRfc3339() checks for errors once at the end. HTTP dates are rewritten as RFC 3339 and go
 * through the same checks. Output in UTC is the basis of the form with a local offset, and times
 * are rounded down rather than towards zero so that those before 1970 come out right.
 */
#include "base/time_text.h"

#include "base/text.h"

#include <algorithm>
#include <charconv>
#include <ctime>

namespace zelvik {

namespace {

using std::chrono::floor;
using std::chrono::nanoseconds;
using std::chrono::seconds;

// Reads fixed-width fields from the start of a text. After the first mismatch good() stays false.
class FieldReader {
public:
    explicit FieldReader(std::string_view text)
        : rest_(text)
    {
    }

    int number(std::size_t digits, int low, int high)
    {
        int value = 0;
        auto const field = rest_.substr(0, digits);
        auto const [end, error] = std::from_chars(field.data(), field.data() + field.size(), value);
        // The size is tested first, so field[0] exists when it is read. from_chars() accepts a
        // minus sign, which must not count as a digit, and stops early at other characters, which
        // the test of end catches.
        if (field.size() != digits || error != std::errc() || end != field.data() + digits || field[0] == '-'
            || value < low || value > high) {
            good_ = false;
            return 0;
        }
        rest_.remove_prefix(digits);
        return value;
    }

    // For optional characters: a mismatch consumes nothing and leaves good() as it is.
    bool skip(char wanted, char alternative)
    {
        if (rest_.empty() || (rest_[0] != wanted && rest_[0] != alternative))
            return false;
        rest_.remove_prefix(1);
        return true;
    }

    void expect(char wanted, char alternative = '\0')
    {
        // Without an alternative the wanted character stands in for it, since '\0' would otherwise
        // match a null byte in the text.
        if (!skip(wanted, alternative ? alternative : wanted))
            good_ = false;
    }

    int fraction() // of a second, in nanoseconds
    {
        int value = 0;
        int digits = 0;
        // Digits after the ninth are consumed but dropped, so the value stays below 10^9 and fits
        // an int. Fewer are padded below: "25" becomes 250000000.
        for (; !rest_.empty() && rest_[0] >= '0' && rest_[0] <= '9'; rest_.remove_prefix(1), ++digits)
            value = digits < 9 ? value * 10 + (rest_[0] - '0') : value;
        if (digits == 0)
            good_ = false;
        for (; digits < 9; ++digits)
            value *= 10;
        return value;
    }

    bool good() const { return good_; }
    bool finished() const { return good_ && rest_.empty(); }

private:
    std::string_view rest_;
    bool good_ = true;
};

std::tm localTime(Time time)
{
    std::time_t const stamp = std::chrono::system_clock::to_time_t(floor<seconds>(time));
    std::tm local {};
    localtime_r(&stamp, &local);
    return local;
}

} // namespace

std::string formatRfc3339(Time time)
{
    // Rounding down keeps the time of day from being negative. Half a second before 1970 is day -1
    // plus 23:59:59.5.
    auto const day = floor<std::chrono::days>(time);
    std::chrono::year_month_day const date(day);
    std::chrono::hh_mm_ss const clock(time - day);
    auto result = fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}", static_cast<int>(date.year()),
        static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()), clock.hours().count(),
        clock.minutes().count(), clock.seconds().count());
    // 250000000 becomes ".250000000" and then ".25"; a whole second gets no fraction at all.
    if (auto const fraction = clock.subseconds().count())
        result += text::trimRight(fmt::format(".{:09}", fraction), "0");
    return result + "Z";
}

std::string formatLocalRfc3339(Time time)
{
    // tm_gmtoff is in seconds east of UTC. Shifting the time by it lets the UTC formatter write
    // the local clock.
    std::chrono::minutes const offset(localTime(time).tm_gmtoff / 60);
    auto result = formatRfc3339(time + offset);
    if (offset.count() == 0)
        return result;
    result.pop_back(); // "Z"
    // The sign is written separately, because dividing a negative offset would put it on both
    // parts. An offset of -210 gives 3 and 30, hence "-03:30".
    auto const minutes = std::abs(offset.count());
    return fmt::format("{}{}{:02}:{:02}", result, offset.count() < 0 ? '-' : '+', minutes / 60, minutes % 60);
}

Result<Time> parseRfc3339(std::string_view text)
{
    FieldReader fields(text);
    int const year = fields.number(4, 0, 9999);
    fields.expect('-');
    int const month = fields.number(2, 1, 12);
    fields.expect('-');
    int const day = fields.number(2, 1, 31);
    fields.expect('T', 't');
    int const hour = fields.number(2, 0, 23);
    fields.expect(':');
    int const minute = fields.number(2, 0, 59);
    fields.expect(':');
    int const second = fields.number(2, 0, 59);
    int const fraction = fields.good() && fields.skip('.', ',') ? fields.fraction() : 0;

    std::chrono::minutes offset {};
    // After a mismatch the offset is not read, as the result is an error anyway. Otherwise the
    // text needs either Z or a sign with hours and minutes.
    if (fields.good() && !fields.skip('Z', 'z')) {
        bool const west = fields.skip('-', '-');
        if (!west)
            fields.expect('+');
        offset = std::chrono::hours(fields.number(2, 0, 23));
        fields.expect(':');
        offset += std::chrono::minutes(fields.number(2, 0, 59));
        if (west)
            offset = -offset;
    }

    auto const date = std::chrono::year(year) / month / day;
    // ok() rejects days that the month does not have, such as February 30, which the range of 1 to
    // 31 lets through.
    if (!fields.finished() || !date.ok())
        return fail(Error(fmt::format("{} is not an RFC 3339 time", text::quote(text)), Cause::Syntax));
    auto const whole = std::chrono::sys_days(date) + std::chrono::hours(hour) + std::chrono::minutes(minute)
        + seconds(second) - offset;
    // The years 0 to 9999 reach beyond what Time can hold. The limits are whole days inside its
    // range, so adding a fraction of less than a second after the clamp cannot overflow.
    constexpr std::chrono::sys_seconds first = std::chrono::ceil<std::chrono::days>(Time::min());
    constexpr std::chrono::sys_seconds last = floor<std::chrono::days>(Time::max());
    return std::clamp(whole, first, last) + nanoseconds(fraction);
}

Result<Time> parseHttpDate(std::string const& text)
{
    std::tm utc {};
    char const* const end = strptime(text.c_str(), "%a, %d %b %Y %H:%M:%S GMT", &utc);
    // strptime() returns null on a mismatch and otherwise the place where it stopped, which must
    // be the end of the text.
    if (!end || *end)
        return fail(Error(fmt::format("{} is not an HTTP date", text::quote(text)), Cause::Syntax));
    // tm counts years from 1900 and months from 0. Parsing the result again rejects days that do
    // not exist in the month.
    return parseRfc3339(fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}Z", utc.tm_year + 1900, utc.tm_mon + 1,
        utc.tm_mday, utc.tm_hour, utc.tm_min, utc.tm_sec));
}

std::string formatLogTime(Time time)
{
    // Rounded down so that the microseconds lie between 0 and 999999 for times before 1970 too.
    auto const whole = floor<seconds>(time);
    auto const local = localTime(time);
    return fmt::format("{:04}/{:02}/{:02} {:02}:{:02}:{:02}.{:06}", local.tm_year + 1900, local.tm_mon + 1,
        local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec,
        std::chrono::duration_cast<std::chrono::microseconds>(time - whole).count());
}

std::string formatDuration(Duration duration)
{
    using namespace std::chrono;
    if (duration < 1s)
        return fmt::format("{}ms", duration / 1ms);
    auto const minutes = duration / 1min;
    // Whole milliseconds are divided as a double, so 1500ms gives "1.5s" and a full minute "0s".
    // For 90 minutes the parts are 1, 30 and "0s", hence "1h30m0s".
    auto const rest = fmt::format("{}s", static_cast<double>(duration % 1min / 1ms) / 1000);
    if (minutes == 0)
        return rest;
    return minutes < 60 ? fmt::format("{}m{}", minutes, rest)
                        : fmt::format("{}h{}m{}", minutes / 60, minutes % 60, rest);
}

} // namespace zelvik
