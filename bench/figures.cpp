/*
 * Formats figures and prints the rows of the result table. A failed row sets a flag that stays
 * set, and allPassed reports it at the end for the exit status.
 */
#include "figures.h"

#include <algorithm>

namespace zelvik::bench {

namespace {

constexpr auto layout = "{:<42} {:>16}   {:>16}  {:<27} {:<20} {}\n";
bool anyFailed = false;

}

// Takes a copy because nth_element reorders it. The figures must not be empty; of an even number,
// the upper middle one is returned, so 1, 2, 3, 4 gives 3.
double median(std::vector<double> figures)
{
    auto const middle = figures.begin() + static_cast<std::ptrdiff_t>(figures.size() / 2);
    std::ranges::nth_element(figures, middle);
    return *middle;
}

std::string formatTime(double milliseconds)
{
    if (milliseconds < 1)
        return fmt::format("{:.3f} ms", milliseconds);
    if (milliseconds < 1000)
        return fmt::format("{:.{}f} ms", milliseconds, milliseconds < 100 ? 1 : 0);
    return fmt::format("{:.1f} s", milliseconds / 1000);
}

void printHeading()
{
    fmt::print(layout, "", "Zelvik", "baseline", "", "limit", "result");
}

void print(Row const& row)
{
    auto const* const verdict = !row.passed ? "" : *row.passed ? "pass" : "FAIL";
    fmt::print(layout, row.name, row.ours, row.theirs, row.baseline, row.limit, verdict);
    std::fflush(stdout); // the next row may take a while
    // An empty `passed` does not equal false, so a row for information never counts as failed.
    anyFailed = anyFailed || row.passed == false;
}

bool allPassed()
{
    return !anyFailed;
}

} // namespace zelvik::bench
